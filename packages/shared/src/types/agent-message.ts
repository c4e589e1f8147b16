// The one record in which an agent run reports what happens: each converted message, tool step, streamed fragment and
// end of a run is one `SDKMessage`. The same record, without the streamed fragments, is a line of a session's transcript.
import type { TypedError } from "./typed-error.ts";

export type SDKMessage =
  | SDKUserMessage
  | SDKAssistantMessage
  | SDKResultMessage
  | SDKSystemMessage
  | SDKToolProgressMessage
  | SDKAssistantDeltaMessage;

// --- Content -----------------------------------------------------------------------------------------------------------

export interface TextBlock {
  type: "text";
  text: string;
}

export interface ThinkingBlock {
  type: "thinking";
  thinking: string;
}

export interface ToolUseBlock {
  type: "tool_use";
  /** The id of the tool call. */
  id: string;
  /** The display name, such as "Read" or "MultiEdit". */
  name: string;
  /** Normalised for display: file tools carry `file_path`, edits carry `old_string` and `new_string`. */
  input: Record<string, unknown>;
}

export interface ToolResultBlock {
  type: "tool_result";
  tool_use_id: string;
  content: string | ContentBlock[];
  is_error?: boolean;
}

/** Made by tools (`data`, `mimeType`) or found in older transcripts (`source`). */
export interface ImageBlock {
  type: "image";
  data?: string;
  mimeType?: string;
  source?: { type: string; media_type?: string; data?: string; url?: string };
  /** Set by the transcript store in place of image data that made a line too long, with the length it had. */
  _truncated?: true;
  _originalLength?: number;
}

/** Blocks of other kinds travel unchanged; treat an unknown `type` as nothing to show. */
export type ContentBlock = TextBlock | ThinkingBlock | ToolUseBlock | ToolResultBlock | ImageBlock;

export interface SDKUsage {
  input_tokens: number;
  output_tokens: number;
  cache_read_input_tokens?: number;
  cache_creation_input_tokens?: number;
}

// --- Messages ----------------------------------------------------------------------------------------------------------

/** What any message may carry. Members that begin with an underscore are added by the core process. */
interface MessageBase {
  /** On every "user", "assistant" and "assistant_delta" message of a run. */
  uuid?: string;
  /** The agent loop's session id; absent on messages that the core wrote into a transcript by itself. */
  session_id?: string;
  /** Epoch milliseconds when saved; for streamed assistant messages the start of the run. */
  _createdAt?: number;
  _channelModelId?: string;
  _channelProvider?: string;
  /** Converted from a transcript of an older format. */
  _legacy?: boolean;
  /** On messages sent live to pages, so that they can drop those of an older run. */
  _velmoraLiveRunStartedAt?: number;
  _velmoraLiveRunGeneration?: number;
}

export interface SDKUserMessage extends MessageBase {
  type: "user";
  message: { role?: "user"; content: string | ContentBlock[] };
  /** The tool call inside which this happened; null at the top level. */
  parent_tool_use_id: string | null;
  /** The details object of a tool result, as the tool reported it. */
  tool_use_result?: unknown;
  tool_duration_ms?: number;
  /** Epoch milliseconds, for a person's message that has waited before it was sent. */
  _writtenAt?: number;
  /** The person was asked for approval before the tool ran. */
  _wasAsked?: true;
  /** Only on input to a running query: "now" joins the work under way, "next" follows it. */
  priority?: "now" | "next";
  isReplay?: boolean;
  isSynthetic?: boolean;
  skill_activations?: SkillActivation[];
}

export interface SDKAssistantMessage extends MessageBase {
  type: "assistant";
  message: {
    content: ContentBlock[];
    usage?: SDKUsage;
    model?: string;
    /** As the agent loop gives it: "stop", "toolUse", "length", "error", "aborted". */
    stop_reason?: string;
  };
  parent_tool_use_id: string | null;
  error?: SDKAssistantError;
  isReplay?: boolean;
  /** A live preview built from deltas; never stored. */
  _partial?: boolean;
  // The error shown with an assistant message that the core made from a failure.
  _errorCode?: TypedError["code"];
  _errorTitle?: string;
  _errorDetails?: TypedError["details"];
  _errorCanRetry?: boolean;
  _errorActions?: TypedError["actions"];
  _contentReview?: TypedError["contentReview"];
}

export interface SDKAssistantError {
  message: string;
  errorType: "service_error" | "network_error" | "provider_error" | (string & {});
}

export type SDKResultSubtype =
  "success" | "error_during_execution" | "max_tokens" | "error_max_turns" | "error_max_budget_usd" | "paused";

export type SDKTerminalReason =
  | "completed"
  | "max_tokens"
  | "restored_completion"
  | "paused"
  | "max_turns"
  | "max_budget_usd"
  | "output_validation_failed"
  | "compaction_continuation_limit";

/** Ends one answer of a run. After a resume more may follow: the end of the stream is what ends a run. */
export interface SDKResultMessage extends MessageBase {
  type: "result";
  subtype: SDKResultSubtype;
  /** The sum over all assistant messages of the run. */
  usage: SDKUsage;
  total_cost_usd?: number;
  terminal_reason: SDKTerminalReason;
  errors?: string[];
  /** Ends a query that only compacted the context. */
  isSyntheticCompactionResult?: true;
  skill_activations?: SkillActivation[];
  _durationMs?: number;
  _keepChannelOpenForTasks?: boolean;
  deferred_tool_use?: unknown;
}

export interface SDKSystemMessage extends MessageBase {
  type: "system";
  subtype:
    | "init"
    | "compacting"
    | "compact_boundary"
    | "status"
    | "image_analysis_progress"
    | "durable_paused"
    | "permission_denied"
    | "server_unavailable"
    | "text_refused"
    | "files_changed"
    | "task_notification"
    | (string & {});
  /** "init": the resolved model id. */
  model?: string;
  /** "compacting": it began after a whole turn, not in the middle of one. */
  afterCompletedTurn?: boolean;
  /** "compact_boundary". */
  summary?: string;
  compactionEstimatedTokensAfter?: number;
  /** "status". */
  compact_result?: "success" | "failed" | "noop";
  compact_error?: string;
  /** "status": "compacting"; "image_analysis_progress": "running", "stopped", "failed" or "completed". */
  status?: string;
  /** Text for the person. */
  message?: string;
  /** "image_analysis_progress". */
  completed?: number;
  total?: number;
  /** "permission_denied" and "task_notification", found in older transcripts. */
  tool_name?: string;
  decision_reason?: string;
  task_id?: string;
  tool_use_id?: string;
  usage?: { duration_ms?: number; total_tokens?: number; tool_uses?: number };
  /** "files_changed": what has changed in the session's folders while the run worked. */
  files?: ChangedFile[];
  /** "server_unavailable": the MCP server, if the person can sign in to it through the browser. */
  sign_in_to?: string;
}

export interface ChangedFile {
  path: string;
  updatedAt: number;
  /** The file didn't exist before the run. */
  isNew?: true;
  /** Another run was working in the same folders, for instance a delegated one. Either may have changed the file. */
  isShared?: true;
}

export interface SDKToolProgressMessage extends MessageBase {
  type: "tool_progress";
  tool_use_id: string;
  tool_name: string;
  parent_tool_use_id: string | null;
  elapsed_time_seconds?: number;
}

/** A piece of an assistant message that is still being written. Never stored. */
export interface SDKAssistantDeltaMessage extends MessageBase {
  type: "assistant_delta";
  /** The uuid of the assistant message that the pieces build. */
  uuid: string;
  delta: AssistantDelta;
}

/** `contentIndex` is the index of the block within the assistant message. */
export type AssistantDelta =
  | { type: "start" }
  | { type: "text_start" | "thinking_start"; contentIndex: number }
  | { type: "text_delta" | "thinking_delta"; contentIndex: number; delta: string }
  | { type: "text_end" | "thinking_end"; contentIndex: number; content: string }
  | { type: "toolcall_start"; contentIndex: number; toolCall?: AssistantDeltaToolCall }
  | { type: "toolcall_delta"; contentIndex: number; delta: string; toolCall?: AssistantDeltaToolCall }
  | { type: "toolcall_end"; contentIndex: number; toolCall: AssistantDeltaToolCall };

export interface AssistantDeltaToolCall {
  id: string;
  /** The display name. */
  name: string;
  /** Empty at the start, absent in between, complete at the end. */
  arguments?: Record<string, unknown>;
}

/** Values that replace the computed end of a run. */
export interface ResultOverride {
  subtype?: SDKResultSubtype;
  terminalReason?: SDKTerminalReason;
  errors?: string[];
}

// --- Skills used -------------------------------------------------------------------------------------------------------

/** "explicit": asked for in the turn. "read": the agent read the skill's file. Lists of sources keep this order. */
export type SkillActivationSource = "explicit" | "read";

/** One skill used in a turn. */
export interface SkillActivation {
  /** The skill's folder name. */
  slug: string;
  name: string;
  filePath?: string;
  workspaceSlug?: string;
  /** Present only together with `workspaceSlug`. */
  workspaceSkillPath?: string;
  sources: SkillActivationSource[];
}
