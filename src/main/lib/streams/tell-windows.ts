import type { HostWindow } from "../../../host/host.ts";

/** Sends an event to the page of each window that is still there. */
export function tellWindows(windows: readonly HostWindow[], event: string, ...values: unknown[]): void {
  for (const { page } of windows) if (page.alive()) page.send(event, ...values);
}
