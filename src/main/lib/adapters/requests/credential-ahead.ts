// Every model request has a credential of its own. The next one is fetched while the tools of a reply are at work, so
// that the request after them doesn't wait for it.

export interface CredentialAhead {
  /** Gives a credential that no request has used yet. */
  take(): Promise<string>;
  /**
   * Call this when a request has ended and another one follows soon. Fetching a credential revokes the one before it.
   */
  prepare(): void;
}

/** How long a fetched credential is used. It expires after a few minutes, while tools may run for hours. */
const USABLE_MS = 60_000;

export function fetchCredentialsAhead(fetchCredential: () => Promise<string>, now = Date.now): CredentialAhead {
  let next: Promise<{ credential: string; fetchedAt: number } | undefined> | undefined;
  return {
    async take() {
      const ahead = next;
      next = undefined;
      // Always awaited, even if it is too old by then: each credential revokes the one before it, so two must not be
      // fetched at a time.
      const ready = await ahead;
      return ready && now() - ready.fetchedAt < USABLE_MS ? ready.credential : fetchCredential();
    },
    prepare() {
      next ??= fetchCredential().then(
        (credential) => ({ credential, fetchedAt: now() }),
        // A failure is ignored here: the request fetches its own credential, and reports the reason if that fails too.
        () => undefined,
      );
    },
  };
}
