// Which page follows which session. A run claims the route when it begins and gives it up at its end; meanwhile another
// page may take it over. The route keeps the number of the run that claimed it, so no run disturbs a later one.
import type { HostWindow, Page } from "../../../host/host.ts";

export interface StreamRoute {
  target: Page;
  ownerId: number;
}

/** Routes of closed pages stay, but count as absent. */
export class AgentStreamRouteRegistry {
  readonly #routes = new Map<string, StreamRoute>();
  #lastOwnerId = 0;

  /** A route of its own for a new run. */
  bind(sessionId: string, target: Page): StreamRoute {
    const route = { target, ownerId: ++this.#lastOwnerId };
    this.#routes.set(sessionId, route);
    return route;
  }

  /** Leads the session to another page; its run stays the owner. */
  rebind(sessionId: string, target: Page): StreamRoute {
    const route = this.#routes.get(sessionId);
    if (!route) return this.bind(sessionId, target);
    route.target = target;
    return route;
  }

  get(sessionId: string): StreamRoute | undefined {
    const route = this.#routes.get(sessionId);
    return route?.target.alive() ? route : undefined;
  }

  getTargetIfOwner(sessionId: string, ownerId: number): Page | undefined {
    const route = this.get(sessionId);
    return route?.ownerId === ownerId ? route.target : undefined;
  }

  removeIfOwner(sessionId: string, ownerId: number): boolean {
    return this.#routes.get(sessionId)?.ownerId === ownerId && this.#routes.delete(sessionId);
  }

  sessionsOf(target: Page): string[] {
    return [...this.#routes].filter(([, route]) => route.target === target).map(([sessionId]) => sessionId);
  }
}

const OTHER_WINDOWS = ["window=quick-task", "window=voice-dictation", "window=detached-preview"];

/** The first main window's page. It hears of runs that no page of their own follows. */
export function getMainRendererPage(windows: readonly HostWindow[]): Page | undefined {
  const isMain = (window: HostWindow) => {
    if (!window.alive()) return false;
    const url = window.page.url();
    return url !== "" && !url.startsWith("data:") && !OTHER_WINDOWS.some((mark) => url.includes(mark));
  };
  const page = windows.find(isMain)?.page;
  return page?.alive() ? page : undefined;
}
