// What handlers get in a test: as many services as it is about, and nobody signed in.

import type { FakeHost } from "../../host/fake/fake-host.ts";
import type { HostWindow } from "../../host/host.ts";
import { DesktopAccount } from "../../personal/desktop-account.ts";
import { Updater } from "../lib/updater/auto-updater.ts";
import { createDetachedPreviews } from "../lib/windows/detached-previews.ts";
import { onDemand } from "../lib/windows/on-demand.ts";
import type { CoreServices, IpcContext } from "./handlers.ts";

export function createTestContext(
  host: FakeHost,
  services: Partial<CoreServices> = {},
  getMainWindow: () => HostWindow | null = () => null,
): IpcContext {
  return {
    host,
    getMainWindow,
    account: new DesktopAccount(),
    updater: new Updater(),
    services: { previews: onDemand(async () => createDetachedPreviews(host)), ...services } as CoreServices,
  };
}
