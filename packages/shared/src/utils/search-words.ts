// What people search for: several words, in any order and with anything between them.

/** In lower case. */
export const searchWords = (query: string): string[] => query.toLowerCase().split(/\s+/).filter(Boolean);

/** True for a search without a word. */
export function holdsAllWords(text: string, query: string): boolean {
  const lower = text.toLowerCase();
  return searchWords(query).every((word) => lower.includes(word));
}
