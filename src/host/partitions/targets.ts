// The pages of a running browser. Each is stopped before its first script, until its view is ready.
import type { Params, ProtocolClient } from "../browser/pipe.ts";
import { TargetSession, VIEW_CLOSED } from "./target-session.ts";

export interface TargetListeners {
  /** Called for a page that the host hasn't opened. */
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
    // In its own window, since all tabs of a window have the same size.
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
    // A known page means that this is the agent's own connection.
    if (this.#pages.has(targetId)) return;
    const page = new TargetSession(this.#client, sessionId as string, targetId);
    // This isn't a window, but a page that a site has loaded in advance.
    if (subtype) return page.tell("Runtime.runIfWaitingForDebugger");
    this.#pages.set(targetId, page);
    // The event for a new page comes before the answer to the command that has created it.
    if (!openerId) await Promise.allSettled([...this.#creating]);
    if (!this.#created.has(page)) this.#listeners.onWindow(page, openerId);
  }

  #onGone(targetId: string): void {
    this.#pages.get(targetId)?.end();
    this.#pages.delete(targetId);
    this.#listeners.onGone(targetId);
  }
}
