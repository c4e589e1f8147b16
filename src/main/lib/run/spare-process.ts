// One agent process that is started while a person still types, so that their message doesn't wait for it. It has run
// no query, and serves one query like any other.
import type { Utility } from "../../../host/host.ts";
import { AgentProcessClient } from "./agent-process-client.ts";

const UNUSED_FOR_MS = 3 * 60_000;

export class SpareProcess {
  readonly #utility: Utility;
  #spare: { client: AgentProcessClient; environment: string; expiry: NodeJS.Timeout } | undefined;

  constructor(utility: Utility) {
    this.#utility = utility;
  }

  prepare(): void {
    const client = this.take();
    // Ignored here: the query that needs a process starts one itself, and reports the error.
    client.start().catch(() => {});
    const expiry = setTimeout(() => this.end(), UNUSED_FOR_MS).unref();
    this.#spare = { client, environment: JSON.stringify(process.env), expiry };
  }

  /**
   * Returns the spare process, or a new one. The environment is compared, because it contains the account's folder: a
   * process must not be used after a change of the account or the environment.
   */
  take(): AgentProcessClient {
    const spare = this.#spare;
    if (!spare?.client.isUsable || spare.environment !== JSON.stringify(process.env)) {
      this.end();
      return new AgentProcessClient(this.#utility);
    }
    clearTimeout(spare.expiry);
    this.#spare = undefined;
    return spare.client;
  }

  end(): void {
    clearTimeout(this.#spare?.expiry);
    void this.#spare?.client.stop();
    this.#spare = undefined;
  }
}
