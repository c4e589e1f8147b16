import type { Off, Page } from "../../../host/host.ts";

/** Calls the listener when the page was reloaded, crashed or closed. */
export function onDocumentEnd(page: Page, listener: () => void): Off {
  const offs = [page.on("loaded", listener), page.on("gone", listener), page.on("closed", listener)];
  return () => {
    for (const off of offs) off();
  };
}
