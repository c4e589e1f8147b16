// The script that runs in all pages of the program before their own scripts. It creates the two objects with which
// pages reach the core. It uses no libraries, since every window loads it.
import type { PersonalAPI } from "@velmora/shared/channels/personal.ts";
import type { PageTransport } from "../../host/bridge/page-transport.ts";
import { createPageBridge } from "./page-bridge.ts";

export default function installBridge(transport: PageTransport): void {
  publish("pageBridge", createPageBridge(transport));
  publish("personalAPI", createPersonalApi(transport));
  offerMenuKey(transport);
}

/**
 * Lets the page close a tab with the shortcut. If it hasn't used the keys itself, the browser would close the whole
 * window.
 */
function offerMenuKey({ send }: PageTransport): void {
  addEventListener("keydown", (event) => {
    const { key, ctrlKey, metaKey, altKey, shiftKey, defaultPrevented } = event;
    // If the browser fills in a form, this event has no key.
    const isMenuKey = key?.toLowerCase() === "w" && (ctrlKey || metaKey) && !altKey && !shiftKey;
    if (defaultPrevented || !isMenuKey) return;
    event.preventDefault();
    send("menu:key", []);
  });
}

function createPersonalApi({ invoke }: PageTransport): PersonalAPI {
  return {
    request: (request) => invoke("personal:request", [request]) as ReturnType<PersonalAPI["request"]>,
    // Does nothing, because another account always means a restart of the program.
    onChange: () => () => {},
  };
}

/** Makes sure that no script of the page can replace the object. */
function publish(name: string, value: object): void {
  for (const member of Object.values(value)) Object.freeze(member);
  Object.defineProperty(globalThis, name, { value: Object.freeze(value), enumerable: true });
}
