// The door to computer use. Runs, pages and the quit pass here; all else loads when somebody first needs it.
import type { ComputerUseStatus } from "@velmora/shared/types/computer-use.ts";
import type { Host } from "../../../host/host.ts";
import type { Desktop } from "./desktop.ts";
import { initialStatus } from "./status.ts";

export type ComputerUseHost = Pick<Host, "app" | "utility" | "panels" | "displays" | "folders">;

let host: ComputerUseHost | undefined;
let loading: Promise<Desktop> | undefined;
let desktop: Desktop | undefined;

export function connectComputerUse(given: ComputerUseHost): void {
  host = given;
}

/** Starts no driver. */
export async function loadDesktop(): Promise<Desktop> {
  const connected = host;
  if (!connected) throw new Error("电脑操作尚未就绪");
  loading ??= import("./desktop.ts").then(({ createDesktop }) => {
    desktop = createDesktop(connected, findPlatform());
    return desktop;
  });
  return loading;
}

/** The driver also runs on Linux, where a test start may thus play one of the supported systems. */
function findPlatform(): NodeJS.Platform {
  const played = host?.app.test && (process.env.VELMORA_TEST_COMPUTER_PLATFORM as NodeJS.Platform | undefined);
  return played || (host?.app.platform ?? process.platform);
}

export function getCachedComputerUseStatus(): ComputerUseStatus {
  return desktop?.driver.cachedStatus ?? initialStatus(findPlatform());
}

export async function getComputerUseStatus(): Promise<ComputerUseStatus> {
  return (await loadDesktop()).driver.getStatus();
}

export async function requestComputerUsePermissions(): Promise<ComputerUseStatus> {
  return (await loadDesktop()).driver.requestPermissions();
}

/** Without a session: of all. */
export function hideComputerUseOverlay(sessionId?: string): void {
  if (sessionId === undefined) desktop?.overlay.clear();
  else desktop?.overlay.hide(sessionId);
}

export async function shutdownComputerUseDriver(): Promise<void> {
  hideComputerUseOverlay();
  await desktop?.driver.shutdown();
}
