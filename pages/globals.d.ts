// The two objects with which pages access the core. The bridge script defines them before the page's own script runs.
import type { PageBridge } from "@velmora/shared/channels/bridge/bridge.ts";
import type { PersonalAPI } from "@velmora/shared/channels/personal.ts";

declare global {
  var pageBridge: PageBridge;
  var personalAPI: PersonalAPI;
}
