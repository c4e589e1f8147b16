// What previews have loaded, so that a file which is shown again appears at once. Each window has its own; nothing is written to
// disk.
import { RecentMap } from "./recent-map.ts";

export interface PreviewContentKey {
  sessionId: string;
  kind: "preview" | "diff";
  /** As the caller gave it. */
  filePath: string;
  /** Another number asks for the file afresh. */
  version: number;
  location: string;
}

export interface PreviewContentEntry {
  oldContent: string;
  newContent: string;
  /** Where the file was found. Absent when it was not, or could not be read. */
  resolvedPath?: string;
  /** A text that would be written back with the bytes that it had. */
  isEditable?: boolean;
  isBinary?: boolean;
  /** The two versions are too large to be compared. */
  isTooLarge?: boolean;
  docxHtml?: string;
  officeHtml?: string;
  officeText?: string;
  pdfSrc?: string;
  imageDataUrl?: string;
  htmlSrc?: string;
}

/** The addresses of local files are good for an hour. */
const ADDRESS_LIFETIME_MS = 50 * 60_000;

const contents = new RecentMap<{ entry: PreviewContentEntry; storedAt: number }>(50);

const partsOf = ({ sessionId, kind, filePath, version, location }: PreviewContentKey) =>
  [sessionId, kind, filePath, version, location] as const;

export function getCachedPreviewContent(key: PreviewContentKey): PreviewContentEntry | undefined {
  const cached = contents.get(...partsOf(key));
  if (!cached) return undefined;
  const { entry, storedAt } = cached;
  const hasAddress = entry.pdfSrc || entry.imageDataUrl || entry.htmlSrc;
  return hasAddress && Date.now() - storedAt > ADDRESS_LIFETIME_MS ? undefined : entry;
}

export function setCachedPreviewContent(key: PreviewContentKey, entry: PreviewContentEntry): void {
  contents.set({ entry, storedAt: Date.now() }, ...partsOf(key));
}

export function dropSessionPreviewContent(sessionId: string): void {
  contents.drop(sessionId);
}

/** Of every version and location. What shows changes stays. */
export function invalidateFilePreviewCache(sessionId: string, filePath: string): void {
  contents.drop(sessionId, "preview", filePath);
}
