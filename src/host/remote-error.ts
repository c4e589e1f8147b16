// Converts errors for the page that has sent the request. Only their texts are sent.

export function remoteErrorMessage(channel: string, error: unknown): string {
  const text = error instanceof Error ? `${error.name}: ${error.message}` : String(error);
  return `Error invoking remote method '${channel}': ${text}`;
}

export function missingHandlerMessage(channel: string): string {
  return `No handler registered for '${channel}'`;
}
