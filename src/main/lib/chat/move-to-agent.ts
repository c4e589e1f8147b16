// Copies the messages of a chat to an agent session, with the files that belong to them. The chat isn't changed, and
// either can be deleted without the other.
import { randomUUID } from "node:crypto";
import type { AttachmentRecord, ConversationMessage } from "@velmora/shared/types/chat.ts";
import type { SavedFile } from "@velmora/shared/types/files.ts";
import { readAttachmentAsBase64 } from "../files/attachments.ts";
import { saveFilesToAgentSession } from "../sessions/dropped-files.ts";
import type { SessionStore } from "../sessions/session-store.ts";
import { refuseIfBound } from "../sessions/team-association.ts";
import { getAgentWorkspace } from "../workspaces/workspace-index.ts";
import { getConversationMessages } from "./conversation-messages.ts";
import { getReplySoFar } from "./running-replies.ts";

type Copy = (file: AttachmentRecord) => SavedFile | undefined;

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
  const workspace = session.workspaceId ? getAgentWorkspace(session.workspaceId) : undefined;
  const copy = copyOnce(workspace?.slug, agentSessionId);
  // A reply that is still being written comes along as far as it has got.
  const reply = getReplySoFar(conversationId);
  if (reply) messages.push({ ...reply, id: conversationId, role: "assistant", createdAt: reply.startedAt });
  const said = messages
    .map((message) => ({ ...message, content: withFiles(message, copy) }))
    .filter(({ role, content }) => (role === "user" || role === "assistant") && content.trim());
  for (const { role, content, createdAt, model } of said) {
    const message = { id: randomUUID(), role, content, createdAt, ...(role === "assistant" && { model }) };
    sessions.appendAgentMessage(agentSessionId, message);
  }
  console.log(`[Agent 会话] 已迁移 ${said.length} 条消息到 Agent 会话 (${conversationId} → ${agentSessionId})`);
}

function copyOnce(workspaceSlug: string | undefined, sessionId: string): Copy {
  const copied = new Map<string, SavedFile | undefined>();
  return ({ localPath, filename }) => {
    const data = workspaceSlug !== undefined && !copied.has(localPath) && read(localPath);
    if (data) {
      const [saved] = saveFilesToAgentSession({ workspaceSlug, sessionId, files: [{ filename, data }] });
      copied.set(localPath, saved);
    }
    return copied.get(localPath);
  };
}

/** A file that is gone doesn't keep the chat from moving. */
function read(localPath: string): string | undefined {
  try {
    return readAttachmentAsBase64(localPath);
  } catch (error) {
    console.warn(`[Agent 会话] 附件无法读取，未随对话迁移: ${localPath}`, error);
    return undefined;
  }
}

/** As a session names its files: in a block before what the person wrote, and as links in a reply. */
function withFiles({ role, content, attachments = [] }: ConversationMessage, copy: Copy): string {
  const files = attachments.flatMap((file) => copy(file) ?? []);
  if (files.length === 0) return content;
  if (role === "user") {
    const lines = files.map(({ filename, targetPath }) => `- ${filename}: ${targetPath}`);
    return `<attached_files>\n${lines.join("\n")}\n</attached_files>\n\n${content}`;
  }
  // In Markdown, a backslash before a sign such as "." counts only if it is doubled.
  const links = files.map(({ filename, targetPath }) => `![${filename}](<${targetPath.replaceAll("\\", "\\\\")}>)`);
  return [content, ...links].join("\n\n").trim();
}
