// The core's connection to one page. It stays when the page is loaded again, which opens a new socket. All messages
// arrive in the order in which they were sent.
import { randomBytes } from "node:crypto";
import type { WebSocket } from "ws";
import type { ChannelRegistry } from "../channel.ts";
import { Emitter } from "../emitter.ts";
import type { Caller } from "../host.ts";
import { remoteErrorMessage } from "../remote-error.ts";
import { createCodec, type Frame } from "./codec.ts";
import { type FromPage, type PageState, SOCKET_OVER, type ToPage } from "./messages.ts";

const codec = createCodec();

/** How long events wait for a page that has lost its connection. */
const ABSENCE_LIMIT_MS = 60_000;
/** How long events wait for a page that is being loaded. */
const LOAD_LIMIT_MS = 10_000;

interface Waiting {
  frame: Frame;
  /** For a reply: the socket of the document that has sent the request. */
  only?: WebSocket;
}

type LinkEvents = { state: (state: PageState) => void; leave: (url: string) => void; lost: () => void };

export class PageLink {
  /** Only known to the host and to the page's first script. */
  readonly secret = randomBytes(24).toString("hex");
  readonly #events = new Emitter<LinkEvents>();
  readonly #channel: ChannelRegistry;
  readonly #caller: Caller;
  readonly #expressions = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  #lastExpression = 0;
  #socket: WebSocket | null = null;
  /**
   * Events that wait until the page has loaded. Null if none have to wait: they are sent at once, or dropped if there
   * is no page.
   */
  #waiting: Waiting[] | null = null;
  #limit: NodeJS.Timeout | undefined;

  constructor(channel: ChannelRegistry, caller: Caller) {
    this.#channel = channel;
    this.#caller = caller;
  }

  readonly on = this.#events.on.bind(this.#events);

  /** Called when a document is being loaded. Events wait until that is done. */
  expectPage(): void {
    this.#hold(ABSENCE_LIMIT_MS, () => this.forgetPage());
  }

  /** The page won't load any more: drops the events that wait, and all later ones. */
  forgetPage(): void {
    clearTimeout(this.#limit);
    this.#waiting = null;
  }

  /** Called when a document's socket has sent the secret. */
  connect(socket: WebSocket): void {
    this.#socket?.close(SOCKET_OVER, "已在另一个标签页中打开。");
    this.#socket = socket;
    this.#hold(LOAD_LIMIT_MS, () => this.#release());
    socket.on("message", (data: Buffer, isBinary) => this.receive(isBinary ? data : data.toString()));
    socket.on("close", () => {
      if (this.#socket !== socket) return;
      this.#socket = null;
      for (const { reject } of this.#expressions.values()) reject(new Error("The page has gone."));
      this.#expressions.clear();
      this.expectPage();
      this.#events.emit("lost");
    });
  }

  sendEvent(channel: string, args: unknown[]): void {
    const frame = codec.encode(["event", channel, args] satisfies ToPage);
    if (this.#waiting) this.#waiting.push({ frame });
    else this.#socket?.send(frame);
  }

  get isConnected(): boolean {
    return this.#socket !== null;
  }

  /** Lets the page open an address. For pages that were opened by hand. */
  navigate(way: "open" | "go", url: string): void {
    this.#socket?.send(codec.encode([way, url] satisfies ToPage));
  }

  /** Runs an expression in the page and returns its value. For pages that were opened by hand. */
  run(expression: string): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (!this.#socket) throw new Error("No browser shows the page.");
      const id = ++this.#lastExpression;
      this.#expressions.set(id, { resolve, reject });
      this.#socket.send(codec.encode(["run", id, expression] satisfies ToPage));
    });
  }

  /** The page shows the reason and does not connect again. */
  end(reason: string): void {
    this.#socket?.close(SOCKET_OVER, reason);
    this.forgetPage();
  }

  receive(frame: Frame): void {
    const message = codec.decode(frame) as FromPage;
    switch (message[0]) {
      case "call":
        void this.#answer(message[1], message[2], message[3]);
        break;
      case "send":
        void this.#channel.post(this.#caller, message[1], message[2]);
        break;
      case "save":
        this.#channel.callSync(this.#caller, message[1], message[2]);
        break;
      case "state":
        if (message[1] === "loaded") this.#release();
        this.#events.emit("state", message[1]);
        break;
      case "leave":
        this.#events.emit("leave", message[1]);
        break;
      case "ran":
        this.#takeExpression(message[1])?.resolve(message[2]);
        break;
      case "broke":
        this.#takeExpression(message[1])?.reject(new Error(message[2]));
    }
  }

  #takeExpression(id: number) {
    const expression = this.#expressions.get(id);
    this.#expressions.delete(id);
    return expression;
  }

  async #answer(id: number, channel: string, args: unknown[]): Promise<void> {
    const only = this.#socket;
    const send = (frame: Frame) => {
      // Queued behind the waiting events, so that the page never gets an old event after a newer reply.
      if (only && this.#waiting?.length) this.#waiting.push({ frame, only });
      else only?.send(frame);
    };
    try {
      const sendPart = (items: unknown[]) => send(codec.encode(["part", id, items] satisfies ToPage));
      const value = await this.#channel.call(this.#caller, channel, args, sendPart);
      send(this.#encodeReply(id, channel, value));
    } catch (error) {
      send(codec.encode(["failure", id, (error as Error).message] satisfies ToPage));
    }
  }

  #encodeReply(id: number, channel: string, value: unknown): Frame {
    try {
      return codec.encode(["reply", id, value] satisfies ToPage);
    } catch (error) {
      throw new Error(remoteErrorMessage(channel, error));
    }
  }

  #hold(limit: number, afterwards: () => void): void {
    clearTimeout(this.#limit);
    this.#waiting ??= [];
    this.#limit = setTimeout(afterwards, limit);
    this.#limit.unref();
  }

  #release(): void {
    clearTimeout(this.#limit);
    const waiting = this.#waiting ?? [];
    this.#waiting = null;
    for (const { frame, only } of waiting) if (!only || only === this.#socket) this.#socket?.send(frame);
  }
}
