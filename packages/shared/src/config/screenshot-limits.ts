const MIB = 1024 * 1024;

/** What the capture of a message as an image allows. */
export const SCREENSHOT_LIMITS = {
  /** The limit for the captured part of the page, before styles and images are added. */
  MAX_RAW_HTML_BYTES: 2 * MIB,
  MAX_ELEMENTS: 3000,
  /** The limit for each of these: the captured part, its styles, and the complete document. */
  MAX_HTML_BYTES: 12 * MIB,
  /** Width × height × scale². */
  MAX_PIXELS: 100_000_000,
  MIN_WIDTH: 480,
  MAX_WIDTH: 1600,
} as const;
