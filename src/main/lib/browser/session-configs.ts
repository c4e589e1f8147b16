// How the browser of each agent session is set up. Runs and pages say it before the session has a browser.
import type { BrowserExecutionSource } from "@velmora/shared/types/managed-browser.ts";

export interface BrowserSessionConfig {
  profileKey: string;
  /** Where previews and uploads may come from. */
  allowedRoots: readonly string[];
  executionSource: BrowserExecutionSource;
}

/** All sessions of a workspace share their sign-ins. */
export function resolveBrowserProfileKey(workspaceId: string | undefined, sessionId: string): string {
  return workspaceId ? `workspace:${workspaceId}` : `session:${sessionId}`;
}

export class BrowserSessionConfigs {
  readonly #configs = new Map<string, BrowserSessionConfig>();

  get(sessionId: string): BrowserSessionConfig {
    const profileKey = resolveBrowserProfileKey(undefined, sessionId);
    return this.#configs.get(sessionId) ?? { profileKey, allowedRoots: [], executionSource: "user" };
  }

  /** What is not given stays. A browser that is open follows at once, but keeps its partition. */
  change(sessionId: string, change: Partial<BrowserSessionConfig>): void {
    const before = this.get(sessionId);
    this.#configs.set(sessionId, {
      profileKey: change.profileKey ?? before.profileKey,
      allowedRoots: [...new Set(change.allowedRoots ?? before.allowedRoots)].filter(Boolean),
      executionSource: change.executionSource ?? before.executionSource,
    });
  }

  forget(sessionId: string): void {
    this.#configs.delete(sessionId);
  }
}
