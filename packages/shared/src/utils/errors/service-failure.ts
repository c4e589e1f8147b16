/** What the personal service says for the person when a request has failed. */
export function readServiceFailure(reply: unknown): string | undefined {
  const { detail, error } = (reply ?? {}) as { detail?: unknown; error?: { message?: unknown } };
  const message = typeof detail === "string" ? detail : error?.message;
  return typeof message === "string" ? message : undefined;
}
