// Requests of chats: conversations, messages and replies. Some, about attached files, are also used in sessions.

import type { ChatRequests } from "@velmora/shared/channels/chat.ts";
import {
  createConversation,
  listConversations,
  toggleArchiveConversation,
  togglePinConversation,
  updateConversationMeta,
} from "../lib/chat/conversation-index.ts";
import {
  deleteMessage,
  getConversationMessages,
  getRecentMessages,
  searchConversationMessages,
  truncateMessagesFrom,
} from "../lib/chat/conversation-messages.ts";
import { migrateChatToAgentSession } from "../lib/chat/move-to-agent.ts";
import { removeChat } from "../lib/chat/remove-chats.ts";
import { getReplySoFar, runReply, stopGeneration } from "../lib/chat/running-replies.ts";
import { savePictureAs, saveResourceAs } from "../lib/chat/save-picture.ts";
import { deleteAttachment, readAttachmentAsBase64, saveAttachment } from "../lib/files/attachments.ts";
import { extractTextFromAttachment } from "../lib/files/document-text.ts";
import { openFileDialog } from "../lib/sessions/file-pickers.ts";
import type { Handlers, IpcContext } from "./handlers.ts";

type ChatRequest = keyof ChatRequests | "agent:migrate-chat-to-agent";

const loadService = () => import("../lib/chat/chat-service.ts");
const loadTitles = () => import("../lib/chat/chat-title.ts");
const loadTutorial = () => import("../lib/chat/tutorial.ts");

export function chatHandlers({ host, account, services: { guard, agents } }: IpcContext): Handlers<ChatRequest> {
  return {
    "chat:list-conversations": () => listConversations(),
    "chat:create-conversation": (_from, ...choices) => createConversation(...choices),
    "chat:update-title": (_from, id, title) => updateConversationMeta(id, { title }),
    "chat:update-conversation-model": (_from, id, modelId, channelId) =>
      updateConversationMeta(id, { modelId, channelId }),
    "chat:update-context-dividers": (_from, id, contextDividers) => updateConversationMeta(id, { contextDividers }),
    "chat:toggle-pin": (_from, id) => togglePinConversation(id),
    "chat:toggle-archive": (_from, id) => toggleArchiveConversation(id),
    "chat:delete-conversation": (_from, id) => removeChat(id),
    "chat:get-tutorial-content": async () => (await loadTutorial()).getTutorialContent(),
    "chat:create-welcome-conversation": async () => (await loadTutorial()).createWelcomeConversation(),
    "agent:migrate-chat-to-agent": (_from, id, sessionId) => migrateChatToAgentSession(agents.sessions, id, sessionId),

    "chat:get-messages": (_from, id) => getConversationMessages(id),
    "chat:get-recent-messages": (_from, id, limit) => ({ ...getRecentMessages(id, limit), reply: getReplySoFar(id) }),
    "chat:search-messages": (_from, query) => searchConversationMessages(query),
    "chat:delete-message": (_from, id, messageId) => deleteMessage(id, messageId),
    "chat:truncate-messages-from": (_from, id, messageId, keepsFiles) =>
      truncateMessagesFrom(id, messageId, keepsFiles),

    async "chat:send-message"({ page }, input) {
      const aboutPerson = describePerson(account);
      await runReply(input.conversationId, async (signals) =>
        (await loadService()).sendMessage(input, page, signals, aboutPerson),
      );
      // Not waited for, and for all windows: the one that has asked may be closed by now.
      void loadTitles().then(({ nameChat }) => nameChat(input, (chat) => agents.tellWindows("chat:named", chat)));
    },
    "chat:stop-generation": (_from, id) => void stopGeneration(id),
    "chat:generate-title": async (_from, input) => (await loadTitles()).generateTitle(input),

    "chat:save-attachment": (_from, input) => saveAttachment(input),
    "chat:delete-attachment": (_from, localPath) => deleteAttachment(localPath),
    "chat:open-file-dialog": ({ window }) => openFileDialog(host.dialogs, window),
    "chat:read-attachment": (_from, localPath) => readAttachmentAsBase64(localPath),
    "chat:extract-attachment-text": (_from, localPath) => extractTextFromAttachment(localPath),
    "chat:save-image-as": ({ window }, path, defaultPath, access) =>
      savePictureAs(path, defaultPath, access, guard, { dialogs: host.dialogs, window }),
    "chat:save-resource-file-as": ({ window }, relativePath, defaultPath) =>
      saveResourceAs(relativePath, defaultPath, { dialogs: host.dialogs, window }),
  };
}

async function describePerson({ memory }: IpcContext["account"]): Promise<string> {
  return memory ? (await import("../../personal/memory-turn.ts")).personalMemoryForChat(memory) : "";
}
