/** The text of whatever was thrown. `fallback` stands for an error without a text, and for what is no error at all. */
export function errorMessage(error: unknown, fallback?: string): string {
  return (error instanceof Error && error.message) || (fallback ?? String(error));
}

/** Whether a refusal is a sentence for the person. What the system itself says is English, and for the log. */
export function isForPerson(message: string): boolean {
  return /\p{Script=Han}/u.test(message);
}
