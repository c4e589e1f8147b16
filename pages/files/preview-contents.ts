// What previews have loaded, so that a file which is shown again appears at once. Each window has its own; nothing is
// written to disk.
import { RecentMap } from "../rules/recent-map.ts";

export interface PreviewContentKey {
  sessionId: string;
  kind: "preview" | "diff";
  /** The path as the caller gave it. */
  filePath: string;
  /** A new number makes the file load again. */
  version: number;
  location: string;
}

export interface PreviewContentEntry {
  oldContent: string;
  newContent: string;
  /** Where the file was found. Absent when it was not, or could not be read. */
  resolvedPath?: string;
  /** The file's stamp when it was loaded. Absent if loading failed, so that it is tried again. */
  stamp?: string;
  /** The file goes on after `newContent`. */
  isCut?: true;
  /** The file is a text that can be written back without changing any other byte. */
  isEditable?: boolean;
  isBinary?: boolean;
  /** The two versions are too large to be compared. */
  isTooLarge?: boolean;
  docxHtml?: string;
  officeHtml?: string;
  officeText?: string;
  pdfSrc?: string;
  imageDataUrl?: string;
  videoUrl?: string;
  htmlSrc?: string;
}

/** The addresses of local files are good for an hour. */
const ADDRESS_LIFETIME_MS = 50 * 60_000;

const contents = new RecentMap<PreviewContentEntry>(50);
/** When each entry was loaded. Storing an entry again for a later version doesn't change that. */
const loadTimes = new WeakMap<PreviewContentEntry, number>();

const partsOf = ({ sessionId, kind, filePath, version, location }: PreviewContentKey) =>
  [sessionId, kind, filePath, version, location] as const;

export function getCachedPreviewContent(key: PreviewContentKey): PreviewContentEntry | undefined {
  const entry = contents.get(...partsOf(key));
  const hasAddress = entry?.pdfSrc || entry?.imageDataUrl || entry?.videoUrl || entry?.htmlSrc;
  return hasAddress && Date.now() - loadTimes.get(entry!)! > ADDRESS_LIFETIME_MS ? undefined : entry;
}

/** True also for an entry whose address has expired: what is on the screen was loaded from it before. */
export function hasPreviewContent(key: PreviewContentKey): boolean {
  return contents.get(...partsOf(key)) !== undefined;
}

export function setCachedPreviewContent(key: PreviewContentKey, entry: PreviewContentEntry): void {
  if (!loadTimes.has(entry)) loadTimes.set(entry, Date.now());
  contents.set(entry, ...partsOf(key));
}

export function dropSessionPreviewContent(sessionId: string): void {
  contents.drop(sessionId);
}

/** Drops the file's entries of every version and location, but not those that show its changes. */
export function invalidateFilePreviewCache(sessionId: string, filePath: string): void {
  contents.drop(sessionId, "preview", filePath);
}
