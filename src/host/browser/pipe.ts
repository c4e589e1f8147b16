// A client of the DevTools protocol that uses the browser's two pipes. Messages are JSON texts that end with a zero
// byte. A message of about 100 MB would end the browser, so large data must be sent in other ways.
import type { Readable, Writable } from "node:stream";
import { Emitter } from "../emitter.ts";
import type { Off } from "../host.ts";

export type Params = Record<string, unknown>;

interface Message {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: Params;
  result?: Params;
  error?: { message: string };
}

interface Waiting {
  method: string;
  sessionId: string | undefined;
  resolve(result: Params): void;
  reject(error: Error): void;
}

export class BrowserGoneError extends Error {
  constructor() {
    super("The browser has ended.");
  }
}

export class ProtocolClient {
  readonly #toBrowser: Writable;
  readonly #waiting = new Map<number, Waiting>();
  /** Event names carry their session, so that a listener is called for its own page only. */
  readonly #events = new Emitter<Record<string, (params: Params) => void>>();
  #lastId = 0;
  #pieces: Buffer[] = [];
  #open = true;

  constructor(toBrowser: Writable, fromBrowser: Readable) {
    this.#toBrowser = toBrowser;
    toBrowser.on("error", () => this.#end());
    fromBrowser.on("error", () => this.#end());
    fromBrowser.on("close", () => this.#end());
    fromBrowser.on("data", (data: Buffer) => this.#read(data));
  }

  get isOpen(): boolean {
    return this.#open;
  }

  send(method: string, params: Params = {}, sessionId?: string): Promise<Params> {
    if (!this.#open) return Promise.reject(new BrowserGoneError());
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { method, sessionId, resolve, reject });
      this.#toBrowser.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  on(event: string, listener: (params: Params) => void, sessionId = ""): Off {
    return this.#events.on(`${sessionId} ${event}`, listener);
  }

  /** Rejects the commands of a session that has ended, since the browser never answers them. */
  abandon(sessionId: string, reason: Error): void {
    for (const [id, waiting] of this.#waiting) {
      if (waiting.sessionId !== sessionId) continue;
      this.#waiting.delete(id);
      waiting.reject(reason);
    }
  }

  /** Called once, when the pipe has closed. */
  onEnd(listener: () => void): Off {
    return this.#events.on("end", listener);
  }

  #read(data: Buffer): void {
    let start = 0;
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
      this.#pieces.push(data.subarray(start, end));
      const text = Buffer.concat(this.#pieces).toString();
      this.#pieces = [];
      start = end + 1;
      this.#receive(JSON.parse(text) as Message);
    }
    if (start < data.length) this.#pieces.push(data.subarray(start));
  }

  #receive(message: Message): void {
    if (message.id === undefined) {
      this.#events.emit(`${message.sessionId ?? ""} ${message.method}`, message.params ?? {});
      return;
    }
    const waiting = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    if (message.error) waiting?.reject(new Error(`${waiting.method}: ${message.error.message}`));
    else waiting?.resolve(message.result ?? {});
  }

  #end(): void {
    if (!this.#open) return;
    this.#open = false;
    for (const waiting of this.#waiting.values()) waiting.reject(new BrowserGoneError());
    this.#waiting.clear();
    this.#events.emit("end", {});
  }
}
