// Plain chat with a model: conversations, messages, attachments, and the answer as it is written.
import type {
  AttachmentRecord,
  ChatSendInput,
  ChatStreamComplete,
  ChatStreamDelta,
  ChatStreamError,
  ChatStreamToolActivity,
  ChatTitleInput,
  ConversationMessage,
  ConversationMeta,
  ConversationSearchHit,
  RecentConversationMessages,
  SaveAttachmentInput,
} from "../types/chat.ts";
import type { FileAccess, FilePickResult } from "../types/files.ts";
import type { Nothing } from "./nothing.ts";

export const CHAT_IPC_CHANNELS = {
  LIST_CONVERSATIONS: "chat:list-conversations",
  CREATE_CONVERSATION: "chat:create-conversation",
  GET_MESSAGES: "chat:get-messages",
  GET_RECENT_MESSAGES: "chat:get-recent-messages",
  UPDATE_TITLE: "chat:update-title",
  DELETE_CONVERSATION: "chat:delete-conversation",
  UPDATE_MODEL: "chat:update-conversation-model",
  SEND_MESSAGE: "chat:send-message",
  STOP_GENERATION: "chat:stop-generation",
  DELETE_MESSAGE: "chat:delete-message",
  TRUNCATE_MESSAGES_FROM: "chat:truncate-messages-from",
  UPDATE_CONTEXT_DIVIDERS: "chat:update-context-dividers",
  GENERATE_TITLE: "chat:generate-title",
  SAVE_ATTACHMENT: "chat:save-attachment",
  READ_ATTACHMENT: "chat:read-attachment",
  SAVE_IMAGE_AS: "chat:save-image-as",
  SAVE_RESOURCE_FILE_AS: "chat:save-resource-file-as",
  DELETE_ATTACHMENT: "chat:delete-attachment",
  OPEN_FILE_DIALOG: "chat:open-file-dialog",
  EXTRACT_ATTACHMENT_TEXT: "chat:extract-attachment-text",
  TOGGLE_PIN: "chat:toggle-pin",
  TOGGLE_ARCHIVE: "chat:toggle-archive",
  SEARCH_MESSAGES: "chat:search-messages",
  GET_TUTORIAL_CONTENT: "chat:get-tutorial-content",
  CREATE_WELCOME_CONVERSATION: "chat:create-welcome-conversation",

  // Events
  STREAM_CHUNK: "chat:stream:chunk",
  STREAM_REASONING: "chat:stream:reasoning",
  STREAM_COMPLETE: "chat:stream:complete",
  STREAM_ERROR: "chat:stream:error",
  STREAM_TOOL_ACTIVITY: "chat:stream:tool-activity",
} as const;

export interface ChatRequests {
  "chat:list-conversations": { args: []; reply: ConversationMeta[] };
  "chat:create-conversation": {
    args: [title?: string, modelId?: string, channelId?: string, sessionId?: string];
    reply: ConversationMeta;
  };
  "chat:get-messages": { args: [id: string]; reply: ConversationMessage[] };
  "chat:get-recent-messages": { args: [id: string, limit: number]; reply: RecentConversationMessages };
  "chat:update-title": { args: [id: string, title: string]; reply: ConversationMeta };
  "chat:delete-conversation": { args: [id: string]; reply: Nothing };
  "chat:update-conversation-model": {
    args: [id: string, modelId?: string, channelId?: string];
    reply: ConversationMeta;
  };
  "chat:send-message": { args: [input: ChatSendInput]; reply: Nothing };
  "chat:stop-generation": { args: [conversationId: string]; reply: Nothing };
  "chat:delete-message": { args: [conversationId: string, messageId: string]; reply: ConversationMessage[] };
  "chat:truncate-messages-from": {
    args: [conversationId: string, messageId: string, preserveFirstMessageAttachments?: boolean];
    reply: ConversationMessage[];
  };
  "chat:update-context-dividers": { args: [conversationId: string, dividers: string[]]; reply: ConversationMeta };
  "chat:generate-title": { args: [input: ChatTitleInput]; reply: string | null };
  "chat:save-attachment": { args: [input: SaveAttachmentInput]; reply: { attachment: AttachmentRecord } };
  "chat:read-attachment": { args: [localPath: string]; reply: string };
  "chat:save-image-as": { args: [localPath: string, defaultFilename: string, access?: FileAccess]; reply: boolean };
  "chat:save-resource-file-as": { args: [resourceRelativePath: string, defaultFilename: string]; reply: boolean };
  "chat:delete-attachment": { args: [localPath: string]; reply: Nothing };
  "chat:open-file-dialog": { args: []; reply: FilePickResult };
  "chat:extract-attachment-text": { args: [localPath: string]; reply: string };
  "chat:toggle-pin": { args: [id: string]; reply: ConversationMeta };
  "chat:toggle-archive": { args: [id: string]; reply: ConversationMeta };
  "chat:search-messages": { args: [query: string]; reply: ConversationSearchHit[] };
  "chat:get-tutorial-content": { args: []; reply: string | null };
  "chat:create-welcome-conversation": { args: []; reply: ConversationMeta | null };
}

/** All to the page that sent the message. */
export interface ChatEvents {
  "chat:stream:chunk": [chunk: ChatStreamDelta];
  "chat:stream:reasoning": [chunk: ChatStreamDelta];
  "chat:stream:complete": [completion: ChatStreamComplete];
  "chat:stream:error": [failure: ChatStreamError];
  "chat:stream:tool-activity": [activity: ChatStreamToolActivity];
}
