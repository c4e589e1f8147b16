// The core's own connection to a view through the protocol. It can be closed and opened again while the page is
// blocked.
import type { Params } from "../browser/pipe.ts";
import type { ViewDevtools } from "./contract.ts";
import { TargetSession, VIEW_CLOSED } from "./target-session.ts";
import type { Viewport } from "./viewport.ts";

export class AgentChannel implements ViewDevtools {
  readonly #page: Promise<TargetSession>;
  readonly #viewport: Viewport;
  #session: Promise<TargetSession> | null = null;
  /** If set, commands fail with this error. */
  refusal: string | null = null;

  constructor(page: Promise<TargetSession>, viewport: Viewport) {
    this.#page = page;
    this.#viewport = viewport;
  }

  attach(): void {
    if (this.#session) return;
    this.#session = this.#page.then(async ({ client, targetId }) => {
      const { sessionId } = await client.send("Target.attachToTarget", { targetId, flatten: true });
      const session = new TargetSession(client, sessionId as string, targetId);
      // Needed for highlighting. Not awaited, since a blocked page would never answer.
      session.tell("DOM.enable");
      return session;
    });
    // If this has failed, the next command reports it.
    this.#session.catch(() => {});
  }

  detach(): void {
    const attached = this.#session;
    this.#session = null;
    attached
      ?.then((session) => {
        session.end();
        return session.client.send("Target.detachFromTarget", { sessionId: session.id });
      })
      // The page may have closed before.
      .catch(() => {});
  }

  isAttached(): boolean {
    return this.#session !== null;
  }

  async send(method: string, params: Params = {}): Promise<Params> {
    if (this.refusal || !this.#session) throw new Error(this.refusal ?? VIEW_CLOSED);
    const session = await this.#session;
    return session.send(method, method === "Input.dispatchMouseEvent" ? this.#viewport.aim(params) : params);
  }
}
