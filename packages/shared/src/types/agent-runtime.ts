// What crosses between the core and the agent process of a query: the plain half of the query, its tools, approvals and
// reports. Everything here is plain data, except `CustomToolDefinition.execute`, which stays in the core. Who says what
// to whom stands in `channels/agent-process.ts`.
import type { SDKUserMessage } from "./agent-message.ts";
import type { ModelProvider, OfficialCloudMetadata, ReasoningLevel } from "./model-channel.ts";

// --- A query -----------------------------------------------------------------------------------------------------------

/**
 * The half of a query that is plain data. Its other half, the functions, and the whole `AgentQuery` are declared in
 * `src/main/lib/run/agent-adapter.ts`.
 */
export interface AgentQueryData {
  /** The application's session id. */
  sessionId: string;
  agentRuntime?: "pi";
  /** The prompt of a new run, already assembled. */
  prompt?: string;
  /** The uuid of the stored user message; it becomes the id of the durable run. */
  initialUserMessageUuid?: string;
  /** Continue the session's stored run instead of starting one. */
  durableResume?: boolean;
  /** Further text of the person, given when resuming. */
  resumeInstruction?: string;
  /** Messages that the transcript already holds; they are not reported again. */
  persistedMessageUuids?: string[];
  /** Compact the session's context instead of running a prompt. */
  compactRequest?: boolean;
  /** The run is only recorded, and ends as paused at once, without asking a model. */
  beginsPaused?: boolean;

  model?: string;
  provider?: ModelProvider;
  channelId?: string;
  channelName?: string;
  baseUrl?: string;
  apiKey?: string;
  officialModelLimits?: OfficialCloudMetadata;
  thinkingLevel?: ReasoningLevel;
  openAIThinkingLevel?: ReasoningLevel;
  codexFastMode?: boolean;

  proxyUrl?: string;
  transport?: "sse" | "websocket" | "websocket-cached" | "auto";
  httpIdleTimeoutMs?: number;
  websocketConnectTimeoutMs?: number;

  runtimeEnv?: AgentRuntimeEnv;
  cwd?: string;
  additionalDirectories?: string[];
  systemPrompt?: string;
  /**
   * Those parts of the system prompt that may change while a session goes on, by name. Only the changed ones are sent
   * to the model again.
   */
  systemPromptSections?: Record<string, string>;
  /** What the section "plan_mode" says in plan mode and outside of it, since the mode may change during the run. */
  planModeSections?: Record<"planning" | "free", string>;
  projectInstructionFiles?: { path: string; content: string }[];
  projectInstructionScope?: { projectRoot: string; initialSources: ProjectInstructionSource[] };
  /** The agent loop's configuration folder. */
  piAgentDir?: string;
  /** Folder of the agent loop's session files; the durable records lie in its "durable". */
  piSessionDir: string;
  /** The agent loop's session to continue. */
  resumeSessionId?: string;
  /** The only folders whose skills this run may use. */
  additionalSkillPaths?: string[];
  /** Skills that the person named explicitly. */
  skillMentions?: string[];
  /** The agent data folder, for the session's media. */
  mediaDataDir?: string;

  /** Whether nobody watches the run, so that it can't wait for an answer for long. */
  isUnattended?: boolean;
  maxTurns?: number;
  maxBudgetUsd?: number;
  outputFormat?: AgentOutputFormat;
  /** The core decides about approvals; the adapter does not read this. */
  permissionMode?: string;
  /** Epoch milliseconds; when the core began to count the run. */
  retryRunStartedAt?: number;
}

/** A message that a person has written in a session, as they wrote it. */
export interface SaidMessage {
  uuid: string;
  /** Its entry in the agent loop's session. Absent for messages of the current run, and if that session was lost. */
  entryId?: string;
  text: string;
  /** Epoch milliseconds. */
  at: number;
}

/** A query as it crosses the boundary. */
export interface SerializedAgentQuery extends AgentQueryData {
  hasFreshOfficialApiKey?: true;
  customTools?: CustomToolDescriptor[];
}

export interface AgentOutputFormat {
  name?: string;
  description?: string;
  /** The JSON schema that the final answer must satisfy. */
  schema: Record<string, unknown>;
}

/** The environment of the agent's tools, and on Windows the shell in which commands run. */
export interface AgentRuntimeEnv {
  env: Record<string, string>;
  shellKind?: "wsl" | "git-bash";
  /** Only with "git-bash". */
  shellPath?: string;
  /** Only with "wsl". */
  wslCommand?: string;
  wslDistro?: string;
}

/** An instruction file of a project, as read. */
export interface ProjectInstructionSource {
  path: string;
  /** Relative to the project's root, with "/". */
  relativePath: string;
  /** The file's folder relative to the root; "." for the root. */
  scopeRoot: string;
  kind: "agents" | "claude";
  content: string;
  /** SHA-256 of the content in lower-case hex. */
  contentHash: string;
}

// --- Tools -------------------------------------------------------------------------------------------------------------

/** The `AbortSignal` of whoever uses this package; the package itself knows neither Node.js nor a page. */
export type CallSignal = typeof globalThis extends { AbortSignal: { prototype: infer Signal } } ? Signal : unknown;

/** What the model is told about a tool: everything but its execution. */
export interface CustomToolDescriptor {
  /** The name that the model calls. */
  name: string;
  /** Shown to the person. */
  label: string;
  /** Read by the model. */
  description: string;
  /** One line for the system prompt's summary of tools. */
  promptSnippet?: string;
  /** A JSON schema of type "object". */
  parameters: object;
  /** "deferred": found through the tool search, not listed from the start. "model-only": out of reach of scripts. */
  exposure?: "direct" | "deferred" | "model-only";
  /** The group of a deferred tool, such as its MCP server. */
  namespace?: { name: string; description?: string };
  annotations?: Record<string, unknown>;
  /** The argument `result` is checked against it as the model sent it, before the agent loop converts anything. */
  resultSchema?: object;
  /** The JSON schema of `structuredContent`. */
  outputSchema?: object;
}

/** A tool that the core supplies to a run. Its arguments and results must be plain data. */
export interface CustomToolDefinition extends CustomToolDescriptor {
  /** A thrown error's message reaches the model as the failure of the call. */
  execute(toolCallId: string, input: Record<string, unknown>, signal?: CallSignal): Promise<ToolResult>;
}

export interface ToolResult {
  /** What the model reads. Image data is base64. */
  content: ({ type: "text"; text: string } | { type: "image"; data: string; mimeType: string })[];
  /** The structured result, stored with the transcript as `tool_use_result`. */
  details?: unknown;
  structuredContent?: unknown;
  /** Ends the agent's turn after this call. */
  terminate?: boolean;
}

export interface ToolApprovalOptions {
  toolUseID: string;
  displayName?: string;
  description?: string;
  title?: string;
  /** Set when the call comes from a sub-agent of the run. */
  agentID?: string;
  decisionReason?: string;
  decisionReasonType?: string;
  classifierApprovable?: boolean;
}

export type PermissionDecision =
  | {
      behavior: "allow";
      /** The input to run with, in its approval form; absent: the input as it came. */
      updatedInput?: Record<string, unknown>;
      /** The permission mode that an approved plan continues in. */
      targetMode?: string;
    }
  | { behavior: "deny"; message: string };

// --- What a running query receives -------------------------------------------------------------------------------------

export interface QueuedMessageOptions {
  /** Cut off the reply that is being written and answer this message next. */
  interrupt?: boolean;
  skillMentions?: string[];
}

/** A user message for a running query; `uuid` identifies it while it waits. */
export type QueuedUserMessage = SDKUserMessage;
