// Every model request has a credential of its own. The next one is fetched while the tools of a reply are at work, so that the
// request after them doesn't wait for it.

export interface CredentialAhead {
  /** A credential that no request has had yet. */
  take(): Promise<string>;
  /** The last request is over, and another one follows soon. The credential that it had may be revoked now. */
  prepare(): void;
}

/** Tools may take hours, and a credential lives for minutes. */
const USABLE_MS = 60_000;

export function fetchCredentialsAhead(fetchCredential: () => Promise<string>, now = Date.now): CredentialAhead {
  let next: Promise<{ credential: string; fetchedAt: number } | undefined> | undefined;
  return {
    async take() {
      const ahead = next;
      next = undefined;
      // Awaited in any case: each one revokes the one before it, so no other may be fetched meanwhile.
      const ready = await ahead;
      return ready && now() - ready.fetchedAt < USABLE_MS ? ready.credential : fetchCredential();
    },
    prepare() {
      next ??= fetchCredential().then(
        (credential) => ({ credential, fetchedAt: now() }),
        // The request itself tries again, and tells why it can't be made.
        () => undefined,
      );
    },
  };
}
