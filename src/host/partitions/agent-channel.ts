// The core's own connection to a view through the protocol. It can be closed and opened again while the page is
// blocked.
import type { Params } from "../browser/pipe.ts";
import type { Off } from "../host.ts";
import type { ViewDevtools } from "./contract.ts";
import { TargetSession, VIEW_CLOSED } from "./target-session.ts";
import type { Viewport } from "./viewport.ts";

const FRAMES = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter: [{ type: "iframe" }] };

interface Attached {
  page: TargetSession;
  /** The frames of other sites, by their ids. */
  frames: Map<string, TargetSession>;
}

export class AgentChannel implements ViewDevtools {
  readonly #page: Promise<TargetSession>;
  readonly #viewport: Viewport;
  #attached: Promise<Attached> | null = null;
  /** If set, commands fail with this error. */
  refusal: string | null = null;

  constructor(page: Promise<TargetSession>, viewport: Viewport) {
    this.#page = page;
    this.#viewport = viewport;
  }

  attach(): void {
    if (this.#attached) return;
    this.#attached = this.#page.then(async ({ client, targetId }) => {
      const { sessionId } = await client.send("Target.attachToTarget", { targetId, flatten: true });
      const page = new TargetSession(client, sessionId as string, targetId);
      const frames = new Map<string, TargetSession>();
      prepare(page, frames);
      return { page, frames };
    });
    // If this has failed, the next command reports it.
    this.#attached.catch(() => {});
  }

  detach(): void {
    const attached = this.#attached;
    this.#attached = null;
    attached
      ?.then(({ page, frames }) => {
        for (const session of [page, ...frames.values()]) session.end();
        return page.client.send("Target.detachFromTarget", { sessionId: page.id });
      })
      // The page may have closed before.
      .catch(() => {});
  }

  isAttached(): boolean {
    return this.#attached !== null;
  }

  async hasProcess(frameId: string): Promise<boolean> {
    return (await this.#attached)?.frames.has(frameId) ?? false;
  }

  async send(method: string, params: Params = {}, frameId?: string): Promise<Params> {
    if (this.refusal || !this.#attached) throw new Error(this.refusal ?? VIEW_CLOSED);
    const { page, frames } = await this.#attached;
    const session = frameId === undefined ? page : frames.get(frameId);
    if (!session) throw new Error(VIEW_CLOSED);
    return session.send(method, method === "Input.dispatchMouseEvent" ? this.#viewport.aim(params) : params);
  }

  async on(event: string, listener: (params: Params) => void): Promise<Off> {
    return (await this.#attached)?.page.on(event, listener) ?? (() => {});
  }
}

/** Also follows the frames of other sites, each of which has a process and a session of its own. */
function prepare(session: TargetSession, frames: Attached["frames"]): void {
  session.on<{ sessionId: string; targetInfo: { targetId: string } }>("Target.attachedToTarget", (event) => {
    const frame = new TargetSession(session.client, event.sessionId, event.targetInfo.targetId);
    frames.set(frame.targetId, frame);
    prepare(frame, frames);
  });
  session.on<{ sessionId: string }>("Target.detachedFromTarget", ({ sessionId }) => {
    const frame = [...frames.values()].find(({ id }) => id === sessionId);
    frame?.end();
    if (frame) frames.delete(frame.targetId);
  });
  // The first is needed for highlighting. Neither is awaited, since a blocked page would never answer.
  session.tell("DOM.enable");
  session.tell("Target.setAutoAttach", FRAMES);
}
