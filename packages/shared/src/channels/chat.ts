// Plain chat with a model: conversations, messages, attachments, and the answer as it is written.
import type {
  AttachmentRecord,
  ChatSendInput,
  ChatStreamComplete,
  ChatStreamDelta,
  ChatStreamError,
  ChatStreamToolActivity,
  ChatStreamWaiting,
  ChatTitleInput,
  ConversationMessage,
  ConversationMeta,
  ConversationSearchHit,
  RecentConversationMessages,
  SaveAttachmentInput,
} from "../types/chat.ts";
import type { FileAccess, FilePickResult } from "../types/files.ts";
import type { Nothing } from "./nothing.ts";
import { type ByChannel, request } from "./request.ts";

export const CHAT_REQUESTS = {
  listConversations: request("chat:list-conversations").as<() => ConversationMeta[]>(0),
  createConversation:
    request("chat:create-conversation").as<
      (title?: string, modelId?: string, channelId?: string, sessionId?: string) => ConversationMeta
    >(4),
  /** Returns all messages, beginning with the oldest. */
  getConversationMessages: request("chat:get-messages").as<(id: string) => ConversationMessage[]>(1),
  getRecentMessages:
    request("chat:get-recent-messages").as<(id: string, limit: number) => RecentConversationMessages>(2),
  updateConversationTitle: request("chat:update-title").as<(id: string, title: string) => ConversationMeta>(2),
  deleteConversation: request("chat:delete-conversation").as<(id: string) => Nothing>(1),
  updateConversationModel: request("chat:update-conversation-model").as<
    (id: string, modelId?: string, channelId?: string) => ConversationMeta
  >(3),
  /** Answered when the model has finished. Until then, the stream events report what it writes. */
  sendMessage: request("chat:send-message").as<(input: ChatSendInput) => Nothing>(1),
  stopGeneration: request("chat:stop-generation").as<(conversationId: string) => Nothing>(1),
  /** Returns the remaining messages. */
  deleteMessage:
    request("chat:delete-message").as<(conversationId: string, messageId: string) => ConversationMessage[]>(2),
  /**
   * Deletes this message and all after it. Their attachments are also deleted, but those of the first message can be
   * kept.
   */
  truncateMessagesFrom:
    request("chat:truncate-messages-from").as<
      (conversationId: string, messageId: string, preserveFirstMessageAttachments?: boolean) => ConversationMessage[]
    >(3),
  /** The model only gets the messages after the last divider. */
  updateContextDividers:
    request("chat:update-context-dividers").as<(conversationId: string, dividers: string[]) => ConversationMeta>(2),
  /** Returns null if the model gave no title. */
  generateTitle: request("chat:generate-title").as<(input: ChatTitleInput) => string | null>(1),
  saveAttachment:
    request("chat:save-attachment").as<(input: SaveAttachmentInput) => { attachment: AttachmentRecord }>(1),
  /** Returns the content in base64. */
  readAttachment: request("chat:read-attachment").as<(localPath: string) => string>(1),
  /** Returns false if the user has cancelled. */
  saveImageAs:
    request("chat:save-image-as").as<(localPath: string, defaultFilename: string, access?: FileAccess) => boolean>(3),
  /** Saves a copy of a file that comes with the program. Returns false if the user has cancelled. */
  saveResourceFileAs:
    request("chat:save-resource-file-as").as<(resourceRelativePath: string, defaultFilename: string) => boolean>(2),
  deleteAttachment: request("chat:delete-attachment").as<(localPath: string) => Nothing>(1),
  openFileDialog: request("chat:open-file-dialog").as<() => FilePickResult>(0),
  /** Returns the text of a document. */
  extractAttachmentText: request("chat:extract-attachment-text").as<(localPath: string) => string>(1),
  /** Pins or unpins a conversation. Pinning also takes it out of the archive. */
  togglePinConversation: request("chat:toggle-pin").as<(id: string) => ConversationMeta>(1),
  /** Archives a conversation, or takes it out of the archive. Archiving also unpins it. */
  toggleArchiveConversation: request("chat:toggle-archive").as<(id: string) => ConversationMeta>(1),
  /** Returns at most 30 results, one for each conversation. */
  searchConversationMessages: request("chat:search-messages").as<(query: string) => ConversationSearchHit[]>(1),
  getTutorialContent: request("chat:get-tutorial-content").as<() => string | null>(0),
  /** Returns null if there is no tutorial. */
  createWelcomeConversation: request("chat:create-welcome-conversation").as<() => ConversationMeta | null>(0),
};

export type ChatRequests = ByChannel<typeof CHAT_REQUESTS>;

/** The stream events are only sent to the page that has sent the message. */
export interface ChatEvents {
  "chat:stream:chunk": [chunk: ChatStreamDelta];
  "chat:stream:reasoning": [chunk: ChatStreamDelta];
  "chat:stream:complete": [completion: ChatStreamComplete];
  "chat:stream:error": [failure: ChatStreamError];
  "chat:stream:tool-activity": [activity: ChatStreamToolActivity];
  "chat:stream:waiting": [waiting: ChatStreamWaiting];
  "chat:named": [conversation: ConversationMeta];
  /** All conversations after a change, beginning with the one that was changed last. */
  "chat:conversations-changed": [conversations: ConversationMeta[]];
}
