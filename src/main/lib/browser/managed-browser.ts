// The door to the managed browser. Every run and every page request passes here, so it holds only how each session is
// configured; the controller loads when somebody first needs a browser.
import type { BrowserExecutionSource } from "@velmora/shared/types/managed-browser.ts";
import type { Host, HostWindow } from "../../../host/host.ts";
import type { BrowserController } from "./controller.ts";

export interface BrowserSessionConfig {
  profileKey: string;
  /** Where previews and uploads may come from. */
  allowedRoots: readonly string[];
  executionSource: BrowserExecutionSource;
}

export interface BrowserNeeds {
  host: Pick<Host, "partitions" | "app">;
  getMainWindow(): HostWindow | null;
}

/** The person has not taken note of the risks yet. */
export class BrowserNotAcceptedError extends Error {}

const configurations = new Map<string, BrowserSessionConfig>();
let needs: BrowserNeeds | undefined;
let loading: Promise<BrowserController> | undefined;
let controller: BrowserController | undefined;

export function connectManagedBrowser(given: BrowserNeeds): void {
  needs = given;
}

export function loadBrowserController(): Promise<BrowserController> {
  loading ??= (async () => {
    const { createBrowserController } = await import("./controller.ts");
    if (!needs) throw new Error("主窗口尚未就绪，无法创建内置浏览器。");
    controller = await createBrowserController(needs);
    return controller;
  })();
  return loading;
}

/** Absent while no session has ever had a browser. */
export function getLoadedBrowserController(): BrowserController | undefined {
  return controller;
}

/** All sessions of a workspace share their sign-ins. */
export function resolveBrowserProfileKey(workspaceId: string | undefined, sessionId: string): string {
  return workspaceId ? `workspace:${workspaceId}` : `session:${sessionId}`;
}

/** What is not given stays. A browser that is open follows at once, but keeps its partition. */
export function configureSession(sessionId: string, change: Partial<BrowserSessionConfig>): void {
  const before = getSessionConfig(sessionId);
  configurations.set(sessionId, {
    profileKey: change.profileKey ?? before.profileKey,
    allowedRoots: [...new Set(change.allowedRoots ?? before.allowedRoots)].filter(Boolean),
    executionSource: change.executionSource ?? before.executionSource,
  });
}

export function getSessionConfig(sessionId: string): BrowserSessionConfig {
  const profileKey = resolveBrowserProfileKey(undefined, sessionId);
  return configurations.get(sessionId) ?? { profileKey, allowedRoots: [], executionSource: "user" };
}

export function cancelBrowserSession(sessionId: string): void {
  controller?.cancelSession(sessionId);
}

/** For a session that is being deleted. Its profile stays on the disk. */
export function forgetBrowserSession(sessionId: string): void {
  controller?.close(sessionId);
  configurations.delete(sessionId);
}

export function disposeManagedBrowser(): void {
  controller?.dispose();
  configurations.clear();
}
