// Requests of a window's own buttons.
import type { Caller } from "../../host/host.ts";
import type { Handlers } from "./handlers.ts";

type WindowRequest =
  "window:minimize" | "window:maximize" | "window:close" | "window:is-maximized" | "window:open-work";

export const windowHandlers = (): Handlers<WindowRequest> => ({
  "window:minimize": ({ window }) => window.minimize(),
  "window:maximize": ({ window }) => (window.isMaximized() ? window.restore() : window.maximize()),
  "window:close": closeSoon,
  "window:is-maximized": ({ window }) => window.isMaximized(),
  "window:open-work"({ window, page }, work) {
    window.show();
    // The same event as from the tray. If the window has to load its page again, the event waits for that.
    page.send("tray:open-agent-session", work);
  },
});

/** Closes the window a moment later, so that the page gets its answer first. */
function closeSoon({ window }: Caller): void {
  setImmediate(() => window.close());
}
