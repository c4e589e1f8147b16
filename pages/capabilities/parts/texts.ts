// How the search fields of these pages find what they list.

/** Normalizes the text of a search field. */
export const toQuery = (search: string): string => search.trim().toLowerCase();

export function matchesQuery(query: string, ...texts: (string | undefined)[]): boolean {
  return texts.some((text) => text?.toLowerCase().includes(query));
}
