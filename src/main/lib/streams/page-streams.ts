// Sends the events of each session to the page that follows it.
import type { AgentStreamEvent, AgentStreamPayload } from "@velmora/shared/types/agent-stream.ts";
import type { HostWindow, Page } from "../../../host/host.ts";
import { AgentStreamForwarder } from "./stream-forwarder.ts";
import { AgentStreamRouteRegistry, getMainRendererPage, type StreamRoute } from "./stream-routes.ts";

export class PageStreams {
  readonly #listWindows: () => HostWindow[];
  readonly #routes = new AgentStreamRouteRegistry();
  readonly #forwarder = new AgentStreamForwarder();
  /** The pages that follow sessions, each with the session that it shows, if known. */
  readonly #visibleSessions = new Map<Page, string | null>();

  constructor(listWindows: () => HostWindow[]) {
    this.#listWindows = listWindows;
  }

  forward(sessionId: string, payload: AgentStreamPayload): void {
    const page = this.followerOf(sessionId);
    if (!page) return;
    const send = (event: AgentStreamEvent) => page.send("agent:stream:event", event);
    this.#forwarder.forward({ sessionId, payload }, send, this.#visibleSessions.get(page) === sessionId);
  }

  /** Called when a run begins that the page follows. */
  claim(sessionId: string, page: Page): StreamRoute {
    this.#leavePage(sessionId, page);
    this.#watch(page);
    return this.#routes.bind(sessionId, page);
  }

  /** From now on, this page follows the session. */
  take(sessionId: string, page: Page): void {
    this.#leavePage(sessionId, page);
    this.#watch(page);
    this.#routes.rebind(sessionId, page);
  }

  /** The page that follows the run now. Even a run that was started without a page may have one. */
  pageOf(sessionId: string, route: StreamRoute | undefined): Page | undefined {
    return route ? this.#routes.getTargetIfOwner(sessionId, route.ownerId) : this.followerOf(sessionId);
  }

  followerOf(sessionId: string): Page | undefined {
    return this.#routes.get(sessionId)?.target;
  }

  /** The page to tell about a session: the one that follows it, or else the main window's. */
  targetFor(sessionId: string | undefined): Page | undefined {
    const own = sessionId === undefined ? undefined : this.followerOf(sessionId);
    return own ?? getMainRendererPage(this.#listWindows());
  }

  /** Sends the session's events that still wait. */
  flush(sessionId: string): void {
    this.#forwarder.promote(sessionId);
  }

  /** Called at the end of a run. If a later run has claimed the session, nothing changes. */
  end(sessionId: string, route: StreamRoute | undefined): void {
    if (route && this.#routes.removeIfOwner(sessionId, route.ownerId)) this.#forwarder.clear(sessionId);
  }

  setVisible(page: Page, sessionId: string | null): void {
    const before = this.#visibleSessions.get(page);
    if (before) this.#forwarder.reprioritize(before, false);
    this.#watch(page);
    this.#visibleSessions.set(page, sessionId);
    if (sessionId !== null) this.#forwarder.promote(sessionId);
  }

  /** Drops the events that wait for the earlier page. */
  #leavePage(sessionId: string, page: Page): void {
    const target = this.#routes.get(sessionId)?.target;
    if (target && target !== page) this.#forwarder.clear(sessionId);
  }

  #watch(page: Page): void {
    if (this.#visibleSessions.has(page)) return;
    this.#visibleSessions.set(page, null);
    page.on("closed", () => {
      this.#visibleSessions.delete(page);
      for (const sessionId of this.#routes.sessionsOf(page)) this.#forwarder.clear(sessionId);
    });
  }
}
