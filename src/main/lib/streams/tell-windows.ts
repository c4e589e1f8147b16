import type { Events } from "@velmora/shared/channels/index.ts";
import type { HostWindow } from "../../../host/host.ts";

/** Sends an event to the page of each window that is still there. */
export function tellWindows<Name extends keyof Events>(
  windows: readonly HostWindow[],
  event: Name,
  ...values: Events[Name]
): void {
  for (const { page } of windows) if (page.alive()) page.send(event, ...values);
}
