// Determines the session for the scratch pad, and the texts for quotes and exports.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { TabEntry } from "../../rules/tabs.ts";
import { uiCopy } from "../../rules/ui-copy.ts";

type Session = Pick<AgentSessionMeta, "id" | "title" | "archived" | "workspaceId">;

/** Returns the session next to which the pad can be shown. */
export function pickSplitTargetTab(
  tabs: readonly TabEntry[],
  sessions: readonly Session[],
  currentSessionId: string | null,
): TabEntry | undefined {
  const open = tabs.findLast(({ type }) => type === "agent");
  const session = sessions.find(({ id, archived }) => id === currentSessionId && !archived);
  return (
    open ??
    (session && {
      id: session.id,
      type: "agent",
      sessionId: session.id,
      title: session.title || uiCopy.untitledSession,
    })
  );
}

/** Returns the session that receives quotes and exports from the pad. */
export function pickTargetSessionId(tabs: readonly TabEntry[], active: TabEntry | null): string | undefined {
  const isSession = active?.type === "agent" || active?.type === "preview";
  return (isSession ? active : tabs.findLast(({ type }) => type === "agent"))?.sessionId;
}

export function resolveExportWorkspaceId(
  sessionId: string | undefined,
  sessions: readonly Session[],
  fallbackWorkspaceId: string | null,
): string | null {
  const session = sessions.find(({ id }) => id === sessionId);
  return session ? (session.workspaceId ?? null) : fallbackWorkspaceId;
}

/** Leaves out empty lines, but keeps the indents of code. */
export function normalizeSelectionText(text: string): string {
  return text.replace(/\s*\n/g, "\n").replace(/^\n|\s+$/g, "");
}

export function exportFileName(time: Date): string {
  const [month, day, hour, minute] = [time.getMonth() + 1, time.getDate(), time.getHours(), time.getMinutes()].map(
    (value) => String(value).padStart(2, "0"),
  );
  return `scratch-pad-${time.getFullYear()}-${month}-${day}-${hour}${minute}.md`;
}
