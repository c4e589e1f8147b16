// The session switcher on Ctrl+Tab: which sessions it lists, in which order, and which one is highlighted first.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { sameList } from "../state/collections.ts";
import type { SessionStatus } from "./session-status.ts";

export const RECENT_SWITCH_LIMIT = 50;

/** Returns the same list if the id is already in the right place. */
export function moveToFrontLimited(ids: string[], id: string, limit = RECENT_SWITCH_LIMIT): string[] {
  if (!id) return ids;
  const moved = [id, ...ids.filter((other) => other !== id)].slice(0, Math.max(1, limit));
  return sameList(moved, ids) ? ids : moved;
}

export interface SwitcherCandidate {
  id: string;
  title: string;
  updatedAt: number;
  status: SessionStatus | "idle";
  workspaceId?: string;
  workspaceName?: string;
  isDelegation: boolean;
}

export interface SwitcherSection {
  id: "collaboration" | "recent";
  title: string;
  description: string;
  candidates: SwitcherCandidate[];
}

interface SwitcherInput {
  sessions: AgentSessionMeta[];
  workspaces: Pick<AgentWorkspace, "id" | "name">[];
  statuses: Map<string, SessionStatus>;
  visitOrder: string[];
  activeSessionId: string | null;
}

export function buildSwitcherSections(input: SwitcherInput): SwitcherSection[] {
  const { sessions, statuses, visitOrder, activeSessionId } = input;
  const workspaceNames = new Map(input.workspaces.map(({ id, name }) => [id, name]));
  const listed = sessions.filter((session) => !session.archived);
  const toCandidate = (session: AgentSessionMeta): SwitcherCandidate => ({
    id: session.id,
    title: session.title || "新Velmora工作",
    updatedAt: session.updatedAt,
    status: statuses.get(session.id) ?? "idle",
    workspaceId: session.workspaceId,
    workspaceName: workspaceNames.get(session.workspaceId ?? ""),
    isDelegation: Boolean(session.sourceDelegationId),
  });

  const active = sessions.find((session) => session.id === activeSessionId);
  const rootId = active && (active.parentSessionId || active.id);
  const group = rootId
    ? listed
        .filter((session) => session.id === rootId || session.parentSessionId === rootId)
        .sort((a, b) => Number(b.id === rootId) - Number(a.id === rootId) || b.updatedAt - a.updatedAt)
    : [];
  const together = group.length > 1 ? group : [];

  const visits = new Map(visitOrder.map((id, place) => [id, place]));
  const placeOf = (session: AgentSessionMeta) => visits.get(session.id) ?? Number.POSITIVE_INFINITY;
  const others = listed
    .filter((session) => !together.includes(session))
    .sort((a, b) => (placeOf(a) === placeOf(b) ? b.updatedAt - a.updatedAt : placeOf(a) - placeOf(b)));

  const sections: SwitcherSection[] = [
    {
      id: "collaboration",
      title: "当前协作",
      description: "父工作与子工作",
      candidates: together.map(toCandidate),
    },
    { id: "recent", title: "最近访问", description: "按访问顺序排列", candidates: others.map(toCandidate) },
  ];
  return sections.filter((section) => section.candidates.length > 0);
}

/**
 * Returns the first session to highlight: the one visited before the active one, or with direction -1 the last one in
 * the list.
 */
export function pickSwitcherTarget(
  ids: string[],
  activeSessionId: string | null,
  visitOrder: string[],
  direction: 1 | -1,
): number {
  const order = [...new Set([...visitOrder.filter((id) => ids.includes(id)), ...ids])];
  const active = order.indexOf(activeSessionId ?? "");
  const start = active < 0 && direction === 1 ? -1 : Math.max(0, active);
  const target = order.at((start + direction) % order.length);
  return target === undefined ? -1 : ids.indexOf(target);
}
