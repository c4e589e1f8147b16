// The pages of one running browser. Each is held before its first script runs, until its view has prepared it.
import type { Params, ProtocolClient } from "../browser/pipe.ts";
import { TargetSession, VIEW_CLOSED } from "./target-session.ts";

export interface TargetListeners {
  /** A page that the host has not asked for. */
  onWindow(page: TargetSession, openerId: string | undefined): void;
  onGone(targetId: string): void;
}

export class Targets {
  readonly #client: ProtocolClient;
  readonly #listeners: TargetListeners;
  readonly #pages = new Map<string, TargetSession>();
  readonly #creating = new Set<Promise<unknown>>();
  readonly #created = new WeakSet<TargetSession>();

  constructor(client: ProtocolClient, listeners: TargetListeners) {
    this.#client = client;
    this.#listeners = listeners;
  }

  async watch(): Promise<void> {
    const client = this.#client;
    client.on("Target.attachedToTarget", (event) => this.#onAttached(event));
    client.on("Target.detachedFromTarget", ({ targetId, sessionId }) => {
      if (this.#pages.get(targetId as string)?.id === sessionId) this.#onGone(targetId as string);
    });
    client.onEnd(() => {
      for (const targetId of [...this.#pages.keys()]) this.#onGone(targetId);
    });
    const filter = [{ type: "page" }];
    await client.send("Target.setAutoAttach", {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter,
    });
  }

  async create(): Promise<TargetSession> {
    // In a window of its own: the tabs of one window share their size.
    const creating = this.#client.send("Target.createTarget", { url: "about:blank", newWindow: true }).then((reply) => {
      const page = this.#pages.get(reply.targetId as string);
      if (!page) throw new Error(VIEW_CLOSED);
      this.#created.add(page);
      return page;
    });
    this.#creating.add(creating);
    try {
      return await creating;
    } finally {
      this.#creating.delete(creating);
    }
  }

  async #onAttached({ sessionId, targetInfo }: Params): Promise<void> {
    const { targetId, openerId, subtype } = targetInfo as { targetId: string; openerId?: string; subtype?: string };
    // The agent's own session on a known page.
    if (this.#pages.has(targetId)) return;
    const page = new TargetSession(this.#client, sessionId as string, targetId);
    // Loaded ahead by a site, and no window.
    if (subtype) return page.tell("Runtime.runIfWaitingForDebugger");
    this.#pages.set(targetId, page);
    // A page is announced before the command that made it is answered.
    if (!openerId) await Promise.allSettled([...this.#creating]);
    if (!this.#created.has(page)) this.#listeners.onWindow(page, openerId);
  }

  #onGone(targetId: string): void {
    this.#pages.get(targetId)?.end();
    this.#pages.delete(targetId);
    this.#listeners.onGone(targetId);
  }
}
