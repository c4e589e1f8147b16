// Which page follows which session. A run claims the route when it begins and releases it at its end. In between,
// another page may take over. The route contains the number of the run that has claimed it, so that an older run can't
// change the route of a later one.
import type { HostWindow, Page } from "../../../host/host.ts";

export interface StreamRoute {
  target: Page;
  ownerId: number;
}

/** The routes of closed pages stay, but are treated as absent. */
export class AgentStreamRouteRegistry {
  readonly #routes = new Map<string, StreamRoute>();
  #lastOwnerId = 0;

  /** Creates the route of a new run. */
  bind(sessionId: string, target: Page): StreamRoute {
    const route = { target, ownerId: ++this.#lastOwnerId };
    this.#routes.set(sessionId, route);
    return route;
  }

  /** Another page follows the session from now on. The route still belongs to the same run. */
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

/** The page of the first main window. It gets the events of runs that no page follows. */
export function getMainRendererPage(windows: readonly HostWindow[]): Page | undefined {
  const isMain = (window: HostWindow) => {
    if (!window.alive()) return false;
    const url = window.page.url();
    return url !== "" && !url.startsWith("data:") && !OTHER_WINDOWS.some((mark) => url.includes(mark));
  };
  const page = windows.find(isMain)?.page;
  return page?.alive() ? page : undefined;
}
