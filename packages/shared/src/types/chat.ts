// Plain chat: conversations with a model, without an agent.

export interface ConversationMeta {
  id: string;
  title: string;
  modelId?: string;
  channelId?: string;
  createdAt: number;
  updatedAt: number;
  pinned?: boolean;
  archived?: boolean;
  /** Ids of the messages after which the model starts afresh; the last one counts. */
  contextDividers?: string[];
  /** The session that it was begun beside. */
  sessionId?: string;
}

export interface AttachmentRecord {
  id: string;
  filename: string;
  mediaType: string;
  /** Relative to the attachments folder. */
  localPath: string;
  size: number;
}

export type ChatToolActivity =
  | { type: "start"; toolCallId: string; toolName: string }
  | {
      type: "result";
      toolCallId: string;
      toolName: string;
      result: string;
      isError?: boolean;
      input?: Record<string, unknown>;
    };

export interface ConversationMessage {
  id: string;
  role: "user" | "assistant";
  content: string;
  createdAt: number;
  attachments?: AttachmentRecord[];

  // Only on answers
  model?: string;
  reasoning?: string;
  toolActivities?: ChatToolActivity[];
  /** The answer was stopped or failed. */
  stopped?: boolean;
  error?: string;
  /** It ended at the model's length limit. */
  cutShort?: boolean;
  /** The whole text with the model's thoughts in it, if it has written them there. The model gets it back like that. */
  asWritten?: string;
  /** The provider doesn't accept the message before it, which is left out of later requests. */
  refused?: boolean;
}

export interface RecentConversationMessages {
  messages: ConversationMessage[];
  total: number;
  /** Older messages were left out. */
  hasMore: boolean;
  /** The answer that is being written now. */
  reply?: ReplySoFar;
}

export interface ReplySoFar {
  model: string;
  content: string;
  reasoning: string;
  toolActivities: ChatToolActivity[];
  startedAt: number;
  /** It was stopped, and waits for a tool. */
  stopping: boolean;
  waiting?: ReplyWait;
}

/** The provider is busy, and is asked again then. */
export interface ReplyWait {
  message: string;
  until: number;
}

export interface ConversationSearchHit {
  conversationId: string;
  conversationTitle: string;
  messageId: string;
  role: "user" | "assistant";
  snippet: string;
  matchStart: number;
  matchLength: number;
  archived?: boolean;
}

export interface ChatSendInput {
  conversationId: string;
  userMessage: string;
  channelId: string;
  modelId: string;
  systemMessage?: string;
  /** How many recent rounds the model gets; all when absent or negative. */
  contextLength?: number | "infinite";
  contextDividers?: string[];
  attachments?: AttachmentRecord[];
  thinkingEnabled?: boolean;
  enabledToolIds?: string[];
  /** The new message takes the place of this one and of all after it, unless the send is refused. */
  replaceFromMessageId?: string;
}

export interface ChatTitleInput {
  userMessage: string;
  channelId: string;
  modelId: string;
}

export interface SaveAttachmentInput {
  conversationId: string;
  filename: string;
  mediaType: string;
  /** The bytes in base64. */
  data: string;
}

// What arrives while an answer is being written

export interface ChatStreamDelta {
  conversationId: string;
  delta: string;
  /** How many letters at the end of the text so far the delta replaces, since they turned out to be no answer. */
  back?: number;
}

export interface ChatStreamToolActivity {
  conversationId: string;
  activity: ChatToolActivity;
}

export interface ChatStreamWaiting {
  conversationId: string;
  waiting: ReplyWait;
}

export interface ChatStreamComplete {
  conversationId: string;
  model: string;
  /** Absent when no answer was kept. */
  messageId?: string;
}

export interface ChatStreamError {
  conversationId: string;
  error: string;
}

// Tools that chat answers may call

export interface ChatToolParameter {
  name: string;
  type: string;
  description: string;
  required: boolean;
  enum?: string[];
}

export interface ChatToolMeta {
  /** For a custom tool also the function name that the model is given. */
  id: string;
  name: string;
  description: string;
  params: ChatToolParameter[];
  icon?: string;
  category?: string;
  executorType?: string;
  /** Added to the chat's system text while the tool is in use. */
  systemPromptAppend?: string;
  /** The request that a custom tool makes. */
  httpConfig?: {
    urlTemplate: string;
    method: string;
    headers?: Record<string, string>;
    bodyTemplate?: string;
    resultPath?: string;
  };
}

export interface ChatToolInfo {
  meta: ChatToolMeta;
  enabled: boolean;
  available: boolean;
}

export interface ChatToolState {
  enabled: boolean;
}
