/** The text of whatever was thrown. `fallback` stands for an error without a text, and for what is no error at all. */
export function errorMessage(error: unknown, fallback?: string): string {
  return (error instanceof Error && error.message) || (fallback ?? String(error));
}
