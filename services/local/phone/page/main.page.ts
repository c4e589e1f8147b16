// The phone's page. It shows the list of sessions or one of them. The pairing is in the address's fragment, which isn't
// sent to any server.
import type { RemoteEvent } from "@velmora/shared/types/remote-control.ts";
import { Connection, STATE_TEXTS } from "./connection.page.ts";
import { element } from "./dom.page.ts";
import { createSessionList } from "./session-list.page.ts";
import { createSessionScreen } from "./session-screen.page.ts";

export interface Screen {
  root: HTMLElement;
  /** Reads all its data from the desktop. */
  load(): void;
  onEvent(sessionId: string, event: RemoteEvent): void;
}

const pairing = new URLSearchParams(location.hash.slice(1));
const notice = element("p", { className: "notice", role: "status" }, STATE_TEXTS.connecting);
let isConnected = false;
let screen: Screen | undefined;

const connection = new Connection(pairing.get("sid") ?? "", pairing.get("key") ?? "", {
  onState(state) {
    notice.textContent = STATE_TEXTS[state];
    isConnected = state === "connected";
    if (isConnected) screen?.load();
    if (state !== "revoked" && state !== "replaced") return;
    // Removed, because the pairing was revoked or taken over by another phone, which means that the sessions must no
    // longer be visible here.
    screen = undefined;
    window.onpopstate = null;
    document.body.replaceChildren(notice);
  },
  onEvent: (sessionId, event) => screen?.onEvent(sessionId, event),
});

/** Opening a session adds a step to the browser's history, so that the phone's back button returns to the list. */
function show(): void {
  const { sessionId, title = "" } = history.state ?? {};
  screen = sessionId
    ? createSessionScreen(connection, sessionId, title)
    : createSessionList(connection, pairing.get("name") ?? "", ({ id, title }) => {
        history.pushState({ sessionId: id, title }, "");
        show();
      });
  document.body.replaceChildren(notice, screen.root);
  if (isConnected) screen.load();
}

window.onpopstate = show;
// Another code was scanned in the same tab.
window.onhashchange = () => location.reload();
show();
