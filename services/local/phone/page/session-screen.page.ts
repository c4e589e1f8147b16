// Shows one session: its messages, its questions, and the text box.
import type { RemoteEvent, RemotePendingRequest } from "@velmora/shared/types/remote-control.ts";
import type { Connection } from "./connection.page.ts";
import { button, element, failureLine, runMark } from "./dom.page.ts";
import type { Screen } from "./main.page.ts";
import { createRequestCard } from "./request-cards.page.ts";
import { Transcript } from "./transcript.page.ts";

/** The page only follows new text if the reader is this close to its end. */
const FOLLOW_PIXELS = 80;

export function createSessionScreen(connection: Connection, sessionId: string, title: string): Screen {
  const transcript = new Transcript();
  const cards = new Map<string, HTMLElement>();
  /** The queued messages, by the id that their item will have. */
  const queued = new Set<string>();
  let running = false;
  let interrupted = false;

  const heading = element("h1", {}, title);
  const mark = element("span", { className: "buttons" });
  const area = element("main", {}, transcript.root);
  const notice = element("p", { className: "notice", role: "status" });
  const { line, attempt } = failureLine();
  const box = createBox(`velmora-unsent-${sessionId}`);
  const stop = button("停止", "danger", () => attempt(() => connection.request("stop", { sessionId })));
  const back = button("‹ 返回", "back", () => history.back());
  const root = element(
    "div",
    { className: "screen" },
    element("header", {}, back, heading, mark),
    area,
    notice,
    line,
    element(
      "footer",
      {},
      box.field,
      stop,
      button("发送", "primary", () => attempt(send)),
    ),
  );

  /** Makes a change. If the end was visible before, it stays visible. */
  function update(change: () => void): void {
    const isAtEnd = area.scrollHeight - area.scrollTop - area.clientHeight < FOLLOW_PIXELS;
    change();
    for (const itemId of queued) if (transcript.has(itemId)) queued.delete(itemId);
    notice.textContent =
      queued.size > 0
        ? `${queued.size} 条消息已排队，这一轮结束后发送`
        : interrupted && !running
          ? "这一轮中断了，再发一条消息就会接着做"
          : "";
    stop.hidden = !running;
    const next = runMark(running, cards.size > 0);
    if (next.textContent !== mark.textContent) mark.replaceChildren(next);
    if (isAtEnd) area.scrollTop = area.scrollHeight;
  }

  /** An existing card isn't replaced, so that it keeps what was typed. */
  function addCard(request: RemotePendingRequest): void {
    if (!cards.has(request.requestId))
      cards.set(request.requestId, area.appendChild(createRequestCard(request, connection)));
  }

  function removeCard(requestId: string): void {
    cards.get(requestId)?.remove();
    cards.delete(requestId);
  }

  /**
   * `takesRunning` is false just after a run, since the desktop may still report it as running. The event's state is
   * kept then.
   */
  async function load(takesRunning: boolean): Promise<void> {
    const session = await connection.request("get_transcript", { sessionId });
    update(() => {
      heading.textContent = session.title;
      if (takesRunning) running = session.running;
      interrupted = session.interrupted;
      transcript.replace(session.items);
      // The message has arrived, but its answer was lost.
      if (transcript.has(`user:${box.sendingId()}`)) box.endSending();
      for (const id of cards.keys()) if (!session.pending.some(({ requestId }) => requestId === id)) removeCard(id);
      for (const request of session.pending) addCard(request);
    });
  }

  async function send(): Promise<void> {
    const text = box.field.value;
    if (!text.trim()) return;
    const messageId = box.beginSending(text);
    const { userItemId, disposition } = await connection.request("send_message", { sessionId, text, messageId });
    box.endSending();
    update(() => disposition === "queued" && queued.add(userItemId));
    area.scrollTop = area.scrollHeight;
  }

  function apply(event: RemoteEvent): void {
    if (event.type === "title") heading.textContent = event.title;
    else if (event.type === "error") line.textContent = event.message;
    else if (event.type === "pending") addCard(event.request);
    else if (event.type === "pending_resolved") removeCard(event.requestId);
    else if (event.type !== "running") transcript.apply(event);
    else {
      running = event.running;
      if (running) line.textContent = "";
      // Loaded again, because there is no event for a person's message.
      load(false).catch((error: Error) => {
        line.textContent ||= error.message;
      });
    }
  }

  update(() => {});
  return {
    root,
    load: () => attempt(() => load(true)),
    onEvent: (from, event) => from === sessionId && update(() => apply(event)),
  };
}

/**
 * Stores the text that wasn't sent, so that it is still there after a visit to the list, or if the browser reloads the
 * tab.
 */
function createBox(key: string) {
  const value = sessionStorage.getItem(key) ?? "";
  const field = element("textarea", { rows: 1, value, placeholder: "交代工作…", ariaLabel: "消息" });
  const keep = () => sessionStorage.setItem(key, field.value);
  field.oninput = keep;
  const sendingKey = `${key}-sending`;
  let sending: { id: string; text: string } | null = JSON.parse(sessionStorage.getItem(sendingKey) ?? "null");
  return {
    field,
    sendingId: () => sending?.id,
    /** Returns the message's id. It stays the same until it is known whether the text has arrived. */
    beginSending(text: string): string {
      if (sending?.text !== text) sending = { id: crypto.randomUUID(), text };
      sessionStorage.setItem(sendingKey, JSON.stringify(sending));
      return sending.id;
    },
    /** Keeps what was typed while the message was being sent. */
    endSending() {
      if (sending && field.value.startsWith(sending.text)) field.value = field.value.slice(sending.text.length);
      sending = null;
      sessionStorage.removeItem(sendingKey);
      keep();
    },
  };
}
