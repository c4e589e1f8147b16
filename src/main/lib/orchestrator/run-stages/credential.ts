// The credential of one run. The run asks for fresh ones while it works; each is given back, also one that arrives
// after the run has ended.
import { setTimeout as sleep } from "node:timers/promises";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { isTransientNetworkError } from "@velmora/shared/utils/errors/error-patterns.ts";

/** How long to retry while a person waits. After a crash, the local service is back in about a second. */
const PATIENCE_MS = 5000;
/**
 * How long to retry if no person is there to send the message again: about as long as the agent loop retries a model.
 */
const UNATTENDED_PATIENCE_MS = 10 * 60_000;
const RETRY_MS = 250;
const UNATTENDED_RETRY_MS = 5000;

export class RunCredential {
  readonly #authorize: () => Promise<string>;
  /** Never fails. */
  readonly #release: (credential: string) => Promise<void>;
  readonly #pause: (ms: number) => Promise<void>;
  #current: string | undefined;
  #isClosed = false;

  constructor(
    authorize: () => Promise<string>,
    release: (credential: string) => Promise<void>,
    pause: (ms: number) => Promise<void> = sleep,
  ) {
    this.#authorize = authorize;
    this.#release = release;
    this.#pause = pause;
  }

  /**
   * Gets the run's first credential. Retries for a while if the service can't be reached, since it may just be
   * restarting.
   */
  async open({ isUnattended = false } = {}): Promise<string> {
    const [patience, retry] = isUnattended ? [UNATTENDED_PATIENCE_MS, UNATTENDED_RETRY_MS] : [PATIENCE_MS, RETRY_MS];
    for (const limit = Date.now() + patience; ; await this.#pause(retry)) {
      try {
        return await this.renew();
      } catch (error) {
        if (this.#isClosed || Date.now() > limit || !isTransientNetworkError(errorMessage(error))) throw error;
      }
    }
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
    // Not awaited, so that the model request can go on with the new credential at once.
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
