// How a failed request looks to the page that made it. Errors cross as text only.

export function remoteErrorMessage(channel: string, error: unknown): string {
  const text = error instanceof Error ? `${error.name}: ${error.message}` : String(error);
  return `Error invoking remote method '${channel}': ${text}`;
}

export function missingHandlerMessage(channel: string): string {
  return `No handler registered for '${channel}'`;
}
