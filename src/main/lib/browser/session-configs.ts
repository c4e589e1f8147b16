// The configuration of the browser for each agent session. Runs and pages set it, possibly before there is a browser.
import type { BrowserExecutionSource } from "@velmora/shared/types/managed-browser.ts";

export interface BrowserSessionConfig {
  profileKey: string;
  /** Previews and uploads are only allowed from these folders. */
  allowedRoots: readonly string[];
  executionSource: BrowserExecutionSource;
}

/** All sessions of a workspace share their logins. */
export function resolveBrowserProfileKey(workspaceId: string | undefined, sessionId: string): string {
  return workspaceId ? `workspace:${workspaceId}` : `session:${sessionId}`;
}

export class BrowserSessionConfigs {
  readonly #configs = new Map<string, BrowserSessionConfig>();

  get(sessionId: string): BrowserSessionConfig {
    const profileKey = resolveBrowserProfileKey(undefined, sessionId);
    return this.#configs.get(sessionId) ?? { profileKey, allowedRoots: [], executionSource: "user" };
  }

  /** Changes only the given members. This also applies to an open browser, except for its profile. */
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
