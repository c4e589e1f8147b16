// The two objects through which pages reach the core. The bridge script publishes them before the page's own script runs.
import type { PageBridge, Unsubscribe } from "@velmora/shared/channels/bridge.ts";
import type { PersonalRequest, PersonalResponse } from "@velmora/shared/channels/personal.ts";
import type { PersonalAccountSnapshot } from "@velmora/shared/types/personal.ts";

declare global {
  interface PersonalAPI {
    /** A refusal comes back as a reply with `ok` false. */
    request(request: PersonalRequest): Promise<PersonalResponse>;
    onChange(callback: (snapshot: PersonalAccountSnapshot) => void): Unsubscribe;
  }

  var pageBridge: PageBridge;
  var personalAPI: PersonalAPI;
}
