// Copies the messages of a chat to an agent session. The chat isn't changed.
import { randomUUID } from "node:crypto";
import type { SessionStore } from "../sessions/session-store.ts";
import { refuseIfBound } from "../sessions/team-association.ts";
import { getConversationMessages } from "./conversation-messages.ts";

export function migrateChatToAgentSession(
  sessions: Pick<SessionStore, "getAgentSessionMeta" | "appendAgentMessage">,
  conversationId: string,
  agentSessionId: string,
): void {
  const session = sessions.getAgentSessionMeta(agentSessionId);
  if (!session) throw new Error(`Agent session not found: ${agentSessionId}`);
  refuseIfBound(session, "takeChat");
  const messages = getConversationMessages(conversationId);
  if (messages.length === 0) {
    console.log(`[Agent 会话] Chat 对话无消息，跳过迁移 (${conversationId})`);
    return;
  }
  const said = messages.filter(({ role, content }) => (role === "user" || role === "assistant") && content.trim());
  for (const { role, content, createdAt, model } of said) {
    const message = { id: randomUUID(), role, content, createdAt, ...(role === "assistant" && { model }) };
    sessions.appendAgentMessage(agentSessionId, message);
  }
  console.log(`[Agent 会话] 已迁移 ${said.length} 条消息到 Agent 会话 (${conversationId} → ${agentSessionId})`);
}
