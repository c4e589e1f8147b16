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
  /** The ids of messages after which the model forgets what was said before. Only the last one counts. */
  contextDividers?: string[];
  /** The agent session next to which the chat was started. */
  sessionId?: string;
}

export interface AttachmentRecord {
  id: string;
  filename: string;
  mediaType: string;
  /** The path relative to the folder for attachments. */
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

  // Only present on answers
  model?: string;
  reasoning?: string;
  toolActivities?: ChatToolActivity[];
  /** True if the answer was stopped or has failed. */
  stopped?: boolean;
  error?: string;
  /** True if the answer has ended because it reached the model's maximum length. */
  cutShort?: boolean;
  /**
   * The complete text, if the model has also written its thoughts there. Later requests contain the answer like this.
   */
  asWritten?: string;
  /** True if the provider has refused the message before this one. Later requests leave that message out. */
  refused?: boolean;
}

export interface RecentConversationMessages {
  messages: ConversationMessage[];
  total: number;
  /** True if there are older messages that were left out. */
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
  /** True if the answer was stopped, but still waits for a tool. */
  stopping: boolean;
  waiting?: ReplyWait;
}

/** The provider is busy. The program asks it again at this time. */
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
  /** How many of the last rounds the model gets. If absent or negative, it gets all. */
  contextLength?: number | "infinite";
  contextDividers?: string[];
  attachments?: AttachmentRecord[];
  thinkingEnabled?: boolean;
  enabledToolIds?: string[];
  /** The new message replaces this one and all after it, unless it is refused. */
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
  /** The content in base64. */
  data: string;
}

// What arrives while an answer is being written

export interface ChatStreamDelta {
  conversationId: string;
  delta: string;
  /** How many characters at the end of the text so far are replaced, because they weren't part of the answer. */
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
  /** Absent if no answer was saved. */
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
  /** For a custom tool, this is also the name with which the model calls it. */
  id: string;
  name: string;
  description: string;
  params: ChatToolParameter[];
  icon?: string;
  category?: string;
  executorType?: string;
  /** A text that is added to the system prompt while the tool is in use. */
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
