// The titles that sessions and chats have before they are named. Automatic titling may only replace these.

/** The title of a session created without one. */
export const PERSONAL_DEFAULT_AGENT_SESSION_TITLE = "新工作";

/** The title that earlier versions gave to a session without one. */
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

/** The titles of new chats, which depend on how the chat was started. */
export const NEW_CHAT_TITLES = {
  plain: "新对话",
  besideSession: "工作旁的问答",
  aboutHistory: "历史选区问答",
  aboutFile: "预览选区问答",
  aboutNotes: "草稿选区问答",
};

export function isNewChatTitle(title: string): boolean {
  return Object.values(NEW_CHAT_TITLES).includes(title);
}
