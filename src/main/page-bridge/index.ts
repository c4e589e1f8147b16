// The script that runs in every page of ours before the page's own. On the transport that the desktop host hands it, it
// publishes the two objects through which pages reach the core. It carries no library, since every window runs it.
import type { PersonalAPI } from "@velmora/shared/channels/personal.ts";
import type { PageTransport } from "../../host/bridge/page-transport.ts";
import { createPageBridge } from "./page-bridge.ts";

export default function installBridge(transport: PageTransport): void {
  publish("pageBridge", createPageBridge(transport));
  publish("personalAPI", createPersonalApi(transport));
  offerMenuKey(transport);
}

/** Closes a tab. The browser would close the whole window, unless the page has taken the key. */
function offerMenuKey({ send }: PageTransport): void {
  addEventListener("keydown", (event) => {
    const { key, ctrlKey, metaKey, altKey, shiftKey, defaultPrevented } = event;
    // Filling a form by itself, the browser sends this event without a key.
    const isMenuKey = key?.toLowerCase() === "w" && (ctrlKey || metaKey) && !altKey && !shiftKey;
    if (defaultPrevented || !isMenuKey) return;
    event.preventDefault();
    send("menu:key", []);
  });
}

function createPersonalApi({ invoke }: PageTransport): PersonalAPI {
  return {
    request: (request) => invoke("personal:request", [request]) as ReturnType<PersonalAPI["request"]>,
    // Another account means another launch: while a page is open, the core has nothing to tell.
    onChange: () => () => {},
  };
}

/** No script of the page can put another object in its place. */
function publish(name: string, value: object): void {
  for (const member of Object.values(value)) Object.freeze(member);
  Object.defineProperty(globalThis, name, { value: Object.freeze(value), enumerable: true });
}
