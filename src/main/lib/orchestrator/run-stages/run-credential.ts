// The credential of one run. The run asks for fresh ones while it works; each is given back, also one that arrives after
// the run has ended.
export class RunCredential {
  readonly #authorize: () => Promise<string>;
  /** Never fails. */
  readonly #release: (credential: string) => Promise<void>;
  #current: string | undefined;
  #isClosed = false;

  constructor(authorize: () => Promise<string>, release: (credential: string) => Promise<void>) {
    this.#authorize = authorize;
    this.#release = release;
  }

  /** A new credential in place of the one before. */
  async renew(): Promise<string> {
    const credential = await this.#authorize();
    if (this.#isClosed) {
      await this.#release(credential);
      throw new Error("Agent 执行已停止");
    }
    const previous = this.#current;
    this.#current = credential;
    // The request that waits for the new one need not wait for this.
    if (previous !== undefined && previous !== credential) void this.#release(previous);
    return credential;
  }

  async close(): Promise<void> {
    this.#isClosed = true;
    const last = this.#current;
    this.#current = undefined;
    if (last !== undefined) await this.#release(last);
  }
}
