// The limits that the facade promises to a script's author and the engine enforces.

export const REPORT_CAPS = {
  maxItemsPerRun: 65_536,
  /** UTF-8 bytes of the item's JSON text. */
  maxItemSerializedBytes: 1024 * 1024,
  maxBytesPerRun: 1024 * 1024 * 1024,
} as const;

/** The limits for the log of one start of the script. All of it is kept. */
export const LOG_CAPS = { maxLines: 65_536, maxBytes: 16 * 1024 * 1024 } as const;

export const ARTIFACT_CAPS = {
  /** Distinct ids. */
  maxArtifactsPerRun: 32,
  maxVersionsPerArtifact: 16,
  maxFileBytes: 20 * 1024 * 1024,
  maxMarkdownBytes: 256 * 1024,
  maxTitleLength: 120,
  maxDescriptionLength: 500,
  /** UTF-8 bytes of a preset's spec as canonical JSON. */
  maxSpecSerializedBytes: 8192,
  maxIdLength: 64,
} as const;

export const ARTIFACT_ID_PATTERN = /^[A-Za-z0-9_.-]+$/;
