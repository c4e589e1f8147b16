// Lets a run begin without the MCP servers that aren't ready. These go on starting for the next message, and those that
// have failed are tried again in the background. A server that waits for the person's sign-in is only started again when
// they ask for it, since each start opens a page in their browser.
import { createHash } from "node:crypto";
import type { McpPatience } from "../run/run-needs.ts";
import type { McpTool } from "./mcp-client.ts";
import { type McpServerRuntimeConfig, signsInThroughBrowser } from "./mcp-config.ts";
import { createMcpConnections, keyOf, type McpConnections } from "./mcp-connections.ts";
import { ServerNotReadyError } from "./mcp-failure.ts";

const WAIT_MS: Record<McpPatience, number> = { brief: 2_000, long: 30_000, afresh: 30_000 };
/** After the last of these, a server is only tried again when somebody needs it. */
const TRY_AGAIN_AFTER_MS = [5_000, 15_000, 60_000, 300_000, 900_000];

const SIGN_IN_WANTED = /authorize this client|authentication required/i;

/** The servers that wait for a sign-in. They are remembered over a restart. */
export interface WantedSignIns {
  has(name: string): boolean;
  add(name: string): unknown;
  delete(name: string): unknown;
}

interface Standing {
  /** Set while the server starts and lists its tools. */
  attempt?: Promise<McpTool[]>;
  /** A run has waited for the attempt in vain. */
  isLate?: boolean;
  isReady?: boolean;
  failure?: { error: unknown };
  /** The failures since the server was ready, or was tried for somebody. */
  failures: number;
  timer?: NodeJS.Timeout;
}

interface McpReadinessNeeds {
  connections: Pick<McpConnections, "listTools" | "isNeeded" | "close">;
  signIns: WantedSignIns;
  tryAgainAfterMs?: readonly number[];
}

export interface OpenMcpServers {
  connections: McpConnections;
  readiness: McpReadiness;
}

export function openMcpServers(signIns: WantedSignIns): OpenMcpServers {
  const connections = createMcpConnections({ onErrorOutput: (...output) => readiness.takeErrorOutput(...output) });
  const readiness = new McpReadiness({ connections, signIns });
  return { connections, readiness };
}

export class McpReadiness {
  readonly #connections: McpReadinessNeeds["connections"];
  readonly #signIns: WantedSignIns;
  readonly #tryAgainAfterMs: readonly number[];
  readonly #standings = new Map<string, Standing>();
  readonly #waiting = new Set<{ signIn: string; end(reason: Error): void }>();

  constructor({ connections, signIns, tryAgainAfterMs = TRY_AGAIN_AFTER_MS }: McpReadinessNeeds) {
    this.#connections = connections;
    this.#signIns = signIns;
    this.#tryAgainAfterMs = tryAgainAfterMs;
  }

  /** Fails if the server isn't ready within the time that `patience` allows. */
  async listTools(name: string, config: McpServerRuntimeConfig, patience: McpPatience): Promise<McpTool[]> {
    const standing = this.#standingOf(name, config);
    if (!standing.isReady) {
      if (this.#signIns.has(signInOf(config))) throw new ServerNotReadyError("signed-out");
      if (standing.failure && patience !== "afresh") {
        this.#tryInBackground(name, config);
        throw standing.failure.error;
      }
      if (standing.isLate && patience === "brief") throw notReadyYet(config);
    }
    const attempt = this.#try(name, config);
    const given = Promise.withResolvers<never>();
    const waiting = { signIn: signInOf(config), end: given.reject };
    const timer = setTimeout(() => {
      Object.assign(standing, { isLate: true, isReady: false });
      given.reject(notReadyYet(config));
    }, WAIT_MS[patience]);
    this.#waiting.add(waiting);
    try {
      return await Promise.race([attempt, given.promise]);
    } finally {
      clearTimeout(timer);
      this.#waiting.delete(waiting);
    }
  }

  /** Starts the server for a run that will probably begin soon. */
  prepare(name: string, config: McpServerRuntimeConfig): void {
    if (!signsInThroughBrowser(config)) this.#tryInBackground(name, config);
  }

  /** Starts the server anew, which opens the page for the sign-in. Resolves when the person has signed in. */
  async signIn(name: string, config: McpServerRuntimeConfig): Promise<McpTool[]> {
    const { isReady, attempt } = this.#standingOf(name, config);
    if (!isReady) {
      this.#connections.close(name, config);
      await attempt?.catch(() => {});
    }
    this.forgetFailure(name, config);
    return this.#try(name, config);
  }

  /** Whether the server is known to be missing until the person signs in. */
  waitsForSignIn(name: string, config: McpServerRuntimeConfig): boolean {
    const { isReady, isLate, failure } = this.#standings.get(keyOf(name, config)) ?? {};
    return this.#signIns.has(signInOf(config)) || (!isReady && Boolean(isLate || failure));
  }

  /** The next run tries the server again. Called when it could be reached otherwise. */
  forgetFailure(name: string, config: McpServerRuntimeConfig): void {
    this.#signIns.delete(signInOf(config));
    const standing = this.#standingOf(name, config);
    clearTimeout(standing.timer);
    Object.assign(standing, { timer: undefined, failure: undefined, failures: 0 });
  }

  /** Gets the error output of the servers that sign in through the browser. */
  readonly takeErrorOutput = (config: McpServerRuntimeConfig, text: string): void => {
    if (!SIGN_IN_WANTED.test(text)) return;
    const signIn = signInOf(config);
    this.#signIns.add(signIn);
    for (const each of this.#waiting) if (each.signIn === signIn) each.end(new ServerNotReadyError("signed-out"));
  };

  dispose(): void {
    for (const { timer } of this.#standings.values()) clearTimeout(timer);
    this.#standings.clear();
  }

  #tryInBackground(name: string, config: McpServerRuntimeConfig): void {
    const standing = this.#standingOf(name, config);
    // If there is a timer, the server has just failed, and will be tried again soon.
    if (standing.timer) return;
    standing.failures = 0;
    this.#try(name, config).catch(() => {});
  }

  #try(name: string, config: McpServerRuntimeConfig): Promise<McpTool[]> {
    const standing = this.#standingOf(name, config);
    clearTimeout(standing.timer);
    standing.timer = undefined;
    standing.attempt ??= this.#connections
      .listTools(name, config)
      .then(
        (tools) => {
          if (!standing.isReady) this.forgetFailure(name, config);
          standing.isReady = true;
          return tools;
        },
        (error) => {
          standing.isReady = false;
          standing.failure = { error };
          this.#planNextTry(name, config);
          throw error;
        },
      )
      .finally(() => {
        standing.attempt = undefined;
        standing.isLate = false;
      });
    return standing.attempt;
  }

  #planNextTry(name: string, config: McpServerRuntimeConfig): void {
    const standing = this.#standingOf(name, config);
    // It was closed, since its entry was changed or switched off.
    if (!this.#connections.isNeeded(name, config)) {
      this.#standings.delete(keyOf(name, config));
      return;
    }
    const delay = this.#tryAgainAfterMs[standing.failures++];
    if (delay === undefined || signsInThroughBrowser(config)) return;
    standing.timer = setTimeout(() => {
      if (this.#connections.isNeeded(name, config)) this.#try(name, config).catch(() => {});
      else this.#standings.delete(keyOf(name, config));
    }, delay).unref();
  }

  #standingOf(name: string, config: McpServerRuntimeConfig): Standing {
    const key = keyOf(name, config);
    const known = this.#standings.get(key);
    if (known) return known;
    const standing: Standing = { failures: 0 };
    this.#standings.set(key, standing);
    return standing;
  }
}

const notReadyYet = (config: McpServerRuntimeConfig) =>
  new ServerNotReadyError(signsInThroughBrowser(config) ? "maybe-signed-out" : "starting");

/** Names the sign-in without what the arguments hold. Workspaces that use the same server share it. */
function signInOf({ command, args }: McpServerRuntimeConfig): string {
  return createHash("sha256")
    .update(JSON.stringify([command, args]))
    .digest("hex")
    .slice(0, 32);
}
