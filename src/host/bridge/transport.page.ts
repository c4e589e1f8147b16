// The page's side of the connection. The text of this function runs in pages before their own scripts, so it must not
// use anything outside itself except for types.
import type { Codec, Frame } from "./codec.ts";
import type { BlockingMessage, FromPage, ToPage } from "./messages.ts";
import type { PageTransport } from "./page-transport.ts";

export interface TransportSettings {
  secret: string;
  /** Asks the core a blocking question. Absent in a browser that was opened by hand. */
  ask?: (question: string) => void;
  codec: Codec;
  /** The close code `SOCKET_OVER` of `messages.ts`. */
  over: number;
  hostPath: string;
  secretHeader: string;
  /** `PAGE_KEY` of `messages.ts`. */
  pageKey: string;
}

export interface PageLine {
  transport: PageTransport;
  /** Sends a message to the host itself. */
  tell(message: FromPage): void;
}

export function connectPage(settings: TransportSettings): PageLine {
  const { codec, ask } = settings;
  /**
   * Messages of this size aren't sent over the socket: that would take twice as long, and all others would wait for
   * them.
   */
  const LARGE = 8 * 1024 * 1024;
  /** How many bytes browsers still send after a page has closed. */
  const KEEPALIVE_LIMIT = 60_000;
  const ADVICE_AFTER_MS = 15_000;
  const RECONNECT_MS = 500;

  const calls = new Map<number, { parts: unknown[][]; resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, Set<{ call(...args: unknown[]): void }>>();
  const outbox: Frame[] = [];
  let lastCall = 0;
  let sending = false;
  /** Until the page is gone, or stays after all. */
  let isClosing = false;
  addEventListener("beforeunload", () => {
    isClosing = Boolean(ask);
    setTimeout(() => {
      isClosing = false;
    });
  });

  const socket = new WebSocket(`ws://${location.host}${settings.hostPath}/socket`);
  socket.binaryType = "arraybuffer";
  socket.onopen = () => {
    socket.send(settings.secret);
    empty(outbox);
  };
  socket.onmessage = ({ data }) =>
    receive(codec.decode(typeof data === "string" ? data : new Uint8Array(data)) as ToPage);
  socket.onclose = ({ code, reason }) => {
    if (code === settings.over) document.body.textContent = reason;
    else reloadWhenPossible();
  };

  function receive(message: ToPage): void {
    if (message[0] === "event") {
      for (const listener of [...(listeners.get(message[1]) ?? [])]) run(() => listener.call(...message[2]));
    } else if (message[0] === "part") {
      calls.get(message[1])?.parts.push(message[2]);
    } else if (message[0] === "reply" || message[0] === "failure") {
      const call = calls.get(message[1]);
      calls.delete(message[1]);
      if (message[0] === "failure") call?.reject(new Error(message[2]));
      else call?.resolve(call.parts.length > 0 ? [...call.parts, message[2]].flat() : message[2]);
    } else if (message[0] === "run") {
      void runExpression(message[1], message[2]);
    } else {
      window.open(message[1], message[0] === "open" ? "_blank" : "_self");
    }
  }

  async function runExpression(id: number, expression: string): Promise<void> {
    try {
      tell(["ran", id, await new Function(`return (${expression});`)()]);
    } catch (error) {
      tell(["broke", id, String(error)]);
    }
  }

  /** An error in one listener is reported as uncaught, and the others still run. */
  function run(listener: () => void): void {
    try {
      listener();
    } catch (error) {
      reportError(error);
    }
  }

  /** Messages are sent in their order, even if some don't use the socket. */
  async function empty(frames: Frame[]): Promise<void> {
    if (sending) return;
    sending = true;
    while (frames.length > 0 && socket.readyState === WebSocket.OPEN) {
      const frame = frames.shift()!;
      if (frame.length < LARGE) socket.send(frame as string);
      else await post(frame, false).catch(() => socket.close());
    }
    sending = false;
  }

  function post(frame: Frame, keepalive: boolean): Promise<Response> {
    return fetch(`${settings.hostPath}/message`, {
      method: "POST",
      headers: { [settings.secretHeader]: settings.secret },
      body: new Blob([frame as BlobPart], {
        type: typeof frame === "string" ? "text/plain" : "application/octet-stream",
      }),
      keepalive,
    });
  }

  function tell(message: FromPage): void {
    outbox.push(codec.encode(message));
    void empty(outbox);
  }

  /**
   * After the connection was lost: shows a notice, and reloads the page as soon as the core answers. Replies and events
   * are missing by then, so the old page may be outdated.
   */
  function reloadWhenPossible(): void {
    const notice = document.createElement("dialog");
    notice.style.cssText = `margin: auto; padding: 16px 24px; border: 1px solid var(--line, GrayText); border-radius: 12px;
      color: var(--ink, CanvasText); background: var(--raised, Canvas); text-align: center;`;
    notice.textContent = "正在等待程序重新启动…";
    // After a sign-out, it is back by itself within seconds.
    const advise = () => notice.append(document.createElement("br"), "如果由你再次启动它，请打开它那时显示的新地址。");
    if (!ask) setTimeout(advise, ADVICE_AFTER_MS);
    document.documentElement.append(notice);
    notice.showModal();
    const timer = setInterval(async () => {
      const query = new URLSearchParams({ page: location.pathname + location.search });
      const headers = { [settings.pageKey]: localStorage.getItem(settings.pageKey) ?? "" };
      const answer = await fetch(`${settings.hostPath}/ready?${query}`, { headers }).catch(() => null);
      if (!answer?.ok) return;
      clearInterval(timer);
      location.reload();
    }, RECONNECT_MS);
  }

  /** The core sees the question and then the pause. It writes the answer to `box` and continues the page. */
  function askAndWait(kind: "save" | "path", value: unknown, question = ""): string | undefined {
    const box: { value: unknown; answer?: string } = { value };
    ask?.(`${kind} ${question}`);
    // biome-ignore lint/suspicious/noDebugger: the pause is what lets the core answer.
    debugger;
    return box.answer;
  }

  function askBlocking(message: BlockingMessage): unknown {
    const answer = askAndWait("save", undefined, codec.encodeText(message));
    return answer === undefined ? undefined : codec.decode(answer);
  }

  const transport: PageTransport = {
    driven: Boolean(ask),

    invoke(channel, args) {
      return new Promise((resolve, reject) => {
        const call: BlockingMessage = ["call", ++lastCall, channel, args];
        // Only as long as something is unsaved: a request that is never answered would keep the page from closing.
        const isLast = isClosing && "unsaved" in document.documentElement.dataset;
        const answer = isLast ? (askBlocking(call) as ToPage) : undefined;
        // Throws here if the arguments can't be sent, before anybody waits for an answer.
        if (!isLast) tell(call);
        calls.set(lastCall, { parts: [], resolve, reject });
        if (answer) receive(answer);
      });
    },

    send(channel, args) {
      tell(["send", channel, args]);
    },

    on(channel, listener) {
      const entry = { call: listener };
      const entries = listeners.get(channel) ?? new Set();
      listeners.set(channel, entries.add(entry));
      return () => void entries.delete(entry);
    },

    sendSync(channel, value) {
      const save: BlockingMessage = ["save", channel, value];
      if (ask) return askBlocking(save);
      const frame = codec.encode(save);
      if (frame.length < KEEPALIVE_LIMIT) post(frame, true).catch(() => {});
      else if (socket.readyState === WebSocket.OPEN) socket.send(frame as string);
      return undefined;
    },

    pathForFile(file) {
      if (!(file instanceof File)) throw new TypeError("Not a file.");
      return ask ? (askAndWait("path", file) ?? "") : "";
    },
  };
  return { transport, tell };
}
