// Remembers which conversation the person used last. It receives commands for the whole window, such as the shortcut
// that stops a reply.
import type { TabEntry } from "../rules/tabs.ts";
import { FOCUS_INPUT_EVENT } from "../state/composer-focus.ts";
import { useShortcut } from "../window/shortcut-registry.ts";

export interface ConversationTarget {
  kind: "agent" | "chat";
  sessionId: string;
}

let active: ConversationTarget | undefined;

export function setActiveConversationTarget(target: ConversationTarget): void {
  active = target;
}

export function getActiveConversationTarget(): ConversationTarget | undefined {
  return active;
}

/** Does nothing if another conversation has been used meanwhile. */
export function clearActiveConversationTarget({ kind, sessionId }: ConversationTarget): void {
  if (active?.kind === kind && active.sessionId === sessionId) active = undefined;
}

export function conversationTargetFromTab(tab: TabEntry | null | undefined): ConversationTarget | undefined {
  return tab?.type === "agent" || tab?.type === "chat" ? { kind: tab.type, sessionId: tab.sessionId } : undefined;
}

/** Moves the focus to the session or to the chat beside it, whichever was used last. */
export function focusConversationInput(tab: TabEntry | null | undefined): void {
  window.dispatchEvent(new CustomEvent(FOCUS_INPUT_EVENT, { detail: active ?? conversationTargetFromTab(tab) }));
}

export function parseConversationTargetEvent(event: Event): ConversationTarget | undefined {
  const detail: unknown = (event as CustomEvent).detail;
  if (typeof detail !== "object" || detail === null) return undefined;
  const { kind, sessionId } = detail as Partial<ConversationTarget>;
  const isTarget = (kind === "agent" || kind === "chat") && typeof sessionId === "string" && sessionId !== "";
  return isTarget ? { kind, sessionId } : undefined;
}

// The shortcut for searching applies to the session or to the chat beside it, whichever was used last.
export function useFindInSession(search: () => void): void {
  useShortcut("file-find", () => active?.kind !== "chat" && search());
}

export function useFindInChat(search: () => void): void {
  useShortcut("file-find", () => active?.kind === "chat" && search());
}
