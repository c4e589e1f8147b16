// Functions for texts that several of these pages share.

/** Normalizes the text of a search field. */
export const toQuery = (search: string): string => search.trim().toLowerCase();

export function matchesQuery(query: string, ...texts: (string | undefined)[]): boolean {
  return texts.some((text) => text?.toLowerCase().includes(query));
}

export function formatFileSize(bytes: number, megabyteDecimals = 2): string {
  if (bytes < 1024) return `${bytes} B`;
  const kilobytes = bytes / 1024;
  return kilobytes < 1024 ? `${kilobytes.toFixed(1)} KB` : `${(kilobytes / 1024).toFixed(megabyteDecimals)} MB`;
}
