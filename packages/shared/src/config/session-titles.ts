// The titles that a session has before it is named. Automatic titling may only replace these.

/** The title of a session created without one. */
export const PERSONAL_DEFAULT_AGENT_SESSION_TITLE = "新工作";

/** The same in earlier versions. */
export const DEFAULT_AGENT_SESSION_TITLE = "新 Agent 会话";

export const LEGACY_DEFAULT_AGENT_SESSION_TITLES: ReadonlySet<string> = new Set([
  DEFAULT_AGENT_SESSION_TITLE,
  PERSONAL_DEFAULT_AGENT_SESSION_TITLE,
  "新对话",
  "新的本机 Harness 会话",
]);

export function isDefaultAgentSessionTitle(title: string): boolean {
  return LEGACY_DEFAULT_AGENT_SESSION_TITLES.has(title.trim());
}
