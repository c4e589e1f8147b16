// An agent session: its record in the session index, the messages sent to it, and what its run asks the user.

import type { VelmoraPermissionMode } from "../config/permission-modes.ts";
import type { SDKMessage } from "./agent-message.ts";
import type { ReasoningLevel } from "./model-channel.ts";
import type { SpecialistSnapshot } from "./specialist.ts";

/** The agent loop behind every run. Older sessions may name "claude", a retired runtime. */
export type AgentRuntime = "pi" | "claude";

/** Who started a run; absent means the user, from the desktop. */
export type AgentRunTrigger = "user" | "automation" | "delegation";

export type DelegationStatus = "running" | "completed" | "failed" | "cancelled" | "interrupted";

/** The linked git worktree in which a session works. */
export interface ActiveWorktree {
  /** Absolute real path of the worktree. */
  path: string;
  /** Real path of its main repository. */
  mainRepoRoot: string;
  branch: string;
  selectedAt: number;
}

/** The input of a durable run, kept while its work is unfinished so that it can be resumed after a restart. */
export interface DurableRunInput {
  /** The message with which the run was admitted. */
  userMessageUuid?: string;
  channelId?: string;
  modelId?: string;
  additionalDirectories?: string[];
  mentionedSkills?: string[];
  mentionedMcpServers?: string[];
  mentionedSessionIds?: string[];
  mentionedTodoIds?: string[];
  mentionedCalendarEventIds?: string[];
  triggeredBy?: AgentRunTrigger;
  automationContext?: string;
  /** The mode in force when the run was interrupted: a planning run must not come back able to write. */
  permissionModeOverride?: VelmoraPermissionMode;
  /** The message itself, as long as the agent's process hasn't taken it. The run then begins in place of going on. */
  untaken?: Pick<AgentSendMessageInput, "userMessage" | "rawUserMessage" | "mentionedAgentIds">;
}

/** Marks a session of the retired runtime, whose transcript can only be read. */
export interface LegacyTranscriptMark {
  sourceRuntime: "claude";
  continuationRequired: true;
}

/**
 * One session of "agent-sessions.json". Only `id`, `title`, `createdAt` and `updatedAt` are always there; a field
 * without a value is not written. Times are epoch milliseconds.
 */
export interface AgentSessionMeta {
  id: string;
  title: string;
  /** The title that automatic titling fell back to; while the title still equals it, it may be replaced. */
  autoTitleFallback?: string;
  createdAt: number;
  updatedAt: number;
  pinned?: boolean;
  pinnedAt?: number;
  starred?: boolean;
  archived?: boolean;

  // Model and run settings
  channelId?: string;
  modelId?: string;
  reasoningLevel?: ReasoningLevel;
  /** The reasoning level of older records, read only when `reasoningLevel` is absent. */
  openAIThinkingLevel?: ReasoningLevel;
  codexFastMode?: boolean;
  /** Absent means the default mode. */
  permissionMode?: VelmoraPermissionMode;
  agentRuntime?: AgentRuntime;

  // Workspace and folders
  /** Absent for a session outside every workspace. */
  workspaceId?: string;
  /** Whether the agent works in the workspace's files or in the session's own folder (also when absent). */
  agentCwdMode?: "project" | "session";
  activeWorktree?: ActiveWorktree;
  attachedDirectories?: string[];
  attachedFiles?: string[];

  // Bindings to the agent loop
  sdkSessionId?: string;
  piSessionFile?: string;
  /** Transcript message uuid to the id of its entry in the agent loop's session file. Never sent to pages. */
  piEntryBindings?: Record<string, string>;
  /** Which message has brought the agent each reply of a named specialist. */
  toldSpecialistReplies?: Record<string, string>;
  /** True while the session's durable run holds unfinished work. */
  durablePending?: boolean;
  durableInput?: DurableRunInput;
  /** The message to which the conversation was taken back, until the next run. Files were not taken back with it. */
  resumeAtMessageUuid?: string;
  forkSourceDir?: string;
  forkSourceSdkSessionId?: string;
  legacyTranscript?: LegacyTranscriptMark;

  // How the last run ended
  stoppedByUser?: boolean;
  /** Until the person has opened the session since. */
  unseenEnd?: "finished" | "failed";
  completedButUnconfirmed?: boolean;
  manualWorking?: boolean;

  // Delegation and automation
  /** The session that delegated this one. */
  parentSessionId?: string;
  /** The top session of the delegation tree. */
  rootSessionId?: string;
  /** The delegation's id; for a workflow step the run id, "/" and the step key. */
  sourceDelegationId?: string;
  delegationRole?: string;
  delegationGoal?: string;
  /** 1 for a direct child. */
  delegationDepth?: number;
  delegationModelFallbackNote?: string;
  delegationStatus?: DelegationStatus;
  /**
   * The parent's tool call that has told it of the delegation's end; empty as long as none has. Absent for steps of
   * workflows, and for delegations from before this was noted.
   */
  endToldBy?: string;
  sourceMentionMessageUuid?: string;
  /** The scheduled task that created the session. */
  sourceAutomationId?: string;
  /** True once someone other than the scheduler has sent a message to an automation's session. */
  automationGraduated?: boolean;

  // Specialist: set once, both together
  specialistId?: string;
  specialistSnapshot?: SpecialistSnapshot;

  // Team edition: all four or none
  tenantId?: number;
  teamAgentId?: number;
  configVersionId?: number;
  teamAgentBindingRevision?: string;
}

/** The content of "agent-sessions.json", in the order in which the sessions were created. */
export interface AgentSessionIndex {
  version: number;
  sessions: AgentSessionMeta[];
  /** Whether older records have been given the reasoning level that is now the default. */
  openAIThinkingDefaultEnabledMigrationCompleted?: boolean;
}

/** The session record as pages get it with a run's completion. */
export type AgentSessionView = Omit<AgentSessionMeta, "piEntryBindings">;

/** What a message may point the agent to. */
export interface AgentMessageMentions {
  /** Skill slugs. */
  mentionedSkills?: string[];
  /** MCP server names. */
  mentionedMcpServers?: string[];
  mentionedSessionIds?: string[];
  mentionedTodoIds?: string[];
  mentionedCalendarEventIds?: string[];
  /** Specialist ids. */
  mentionedAgentIds?: string[];
}

/** What a message to a specialist takes along into the specialist's session. */
export type MessageReferences = Pick<
  AgentSendMessageInput,
  "mentionedSkills" | "mentionedMcpServers" | "mentionedSessionIds" | "additionalDirectories"
>;

/** A request to run one user message in a session. */
export interface AgentSendMessageInput extends AgentMessageMentions {
  sessionId: string;
  /** The text for the model, markers included; empty when a pending run is resumed. */
  userMessage: string;
  /** The text as the user typed it: saved in the transcript and used for titles. */
  rawUserMessage?: string;
  /** The uuid under which the user message is saved. */
  userMessageUuid?: string;
  channelId: string;
  modelId?: string;
  agentRuntime?: AgentRuntime;
  /** Used only when the session itself has no workspace. */
  workspaceId?: string;
  additionalDirectories?: string[];
  permissionModeOverride?: VelmoraPermissionMode;
  automationContext?: string;
  triggeredBy?: AgentRunTrigger;
  /** Epoch milliseconds; now when absent. */
  startedAt?: number;
  /** When the person wrote the message, if it has waited since. */
  writtenAt?: number;
  /** A generation reserved by the run queue; removed from whatever pages and other callers send. */
  runGeneration?: number;
  /** Continue the session's pending durable run instead of sending a new message. */
  resumePending?: boolean;
  /** Run the last message again after this error record, which is removed first. */
  retryOfErrorUuid?: string;
  /** Edit this earlier user message and go on from there. */
  editOfMessageUuid?: string;
  /** The waiting message that this run serves. */
  queueMessageId?: string;
  /** "now" puts the message into the running turn, "after_current" makes it wait for the next run. */
  dispatch?: "now" | "after_current";
  /** With `dispatch` "now": interrupt the current turn first. */
  interrupt?: boolean;
}

/** A message to put into the turn that is running. */
export interface AgentQueueMessageInput
  extends Pick<
    AgentMessageMentions,
    "mentionedSkills" | "mentionedMcpServers" | "mentionedSessionIds" | "mentionedAgentIds"
  > {
  sessionId: string;
  userMessage: string;
  rawUserMessage?: string;
  uuid?: string;
  interrupt?: boolean;
  additionalDirectories?: string[];
  writtenAt?: number;
}

/** A message to run as soon as the session allows it. `queueMessageId` identifies it while it waits. */
export type AgentEnqueueMessageInput = AgentSendMessageInput & { queueMessageId: string };

/** What became of a submitted message: put into the running turn, started as a run of its own, or waiting. */
export interface AgentSubmitResult {
  disposition: "injected" | "started" | "queued";
}

/** A message waiting in a session's queue. */
export interface QueuedAgentMessage {
  /** The message exactly as it was submitted. */
  input: AgentEnqueueMessageInput;
  queuedAt: number;
  /** The session was stopped or has failed since. The message waits until the person has it go on. */
  isHeld?: boolean;
}

export interface MoveQueuedMessageInput {
  sessionId: string;
  /** The waiting message to move, and the one beside which it goes. */
  sourceId: string;
  targetId: string;
  placement: "before" | "after";
}

/** Tells a page that a waiting message has become a run. */
export interface QueuedMessageStatus {
  sessionId: string;
  /** The message's `queueMessageId`. */
  messageId: string;
  status: "started";
  userMessage: string;
  rawUserMessage?: string;
  startedAt: number;
  runGeneration: number;
}

/** A run in progress. */
export interface AgentSessionSnapshot {
  sessionId: string;
  startedAt: number;
  runGeneration: number;
  /** For a page that has just opened: what the transcript doesn't hold yet, the reply under way included. */
  messages?: SDKMessage[];
}

// What a run asks of the user

export type DangerLevel = "safe" | "normal" | "dangerous";

/** A tool call that waits for the user's yes or no. */
export interface PermissionRequest {
  requestId: string;
  sessionId: string;
  /** The call that waits. */
  toolUseId?: string;
  toolName: string;
  toolInput: Record<string, unknown>;
  /** One line that says what the tool is about to do. */
  description: string;
  /** The whole command of a shell call. */
  command?: string;
  dangerLevel: DangerLevel;
  decisionReason?: string;
  decisionReasonType?: string;
  classifierApprovable?: boolean;
  sdkDisplayName?: string;
  sdkTitle?: string;
  sdkDescription?: string;
  /** False hides the always-allow button. */
  allowAlways?: boolean;
}

export type PermissionBehavior = "allow" | "deny";

export interface PermissionResponse {
  requestId: string;
  behavior: PermissionBehavior;
  alwaysAllow: boolean;
}

export interface AskUserQuestionOption {
  label: string;
  description?: string;
  preview?: string;
}

export interface AskUserQuestion {
  question: string;
  header?: string;
  multiSelect?: boolean;
  options?: AskUserQuestionOption[];
}

/** Questions that the agent puts to the user. */
export interface AskUserRequest {
  requestId: string;
  sessionId: string;
  questions: AskUserQuestion[];
}

export interface AskUserResponse {
  requestId: string;
  /** Answer text by question text. */
  answers: Record<string, string>;
}

/** Something that the agent wants to do once its plan is approved. */
export interface AllowedPrompt {
  tool: string;
  prompt: string;
}

/** The plan file as it was when it was submitted; a change before the approval calls for a new submission. */
export interface PlanDocument {
  filePath: string;
  displayName: string;
  /** SHA-256 of the file's bytes in lower-case hex. */
  contentHash: string;
}

/** A plan that waits for the user's approval. */
export interface ExitPlanRequest {
  requestId: string;
  sessionId: string;
  toolInput: Record<string, unknown>;
  allowedPrompts: AllowedPrompt[];
  planDocument?: PlanDocument;
}

export interface ExitPlanResponse {
  requestId: string;
  action: "approve_bypass" | "deny" | "feedback";
  /** What the agent should change, with `action` "feedback". */
  feedback?: string;
}

/** All questions that wait for the user, of all sessions, oldest first. */
export interface PendingAgentRequests {
  permissions: PermissionRequest[];
  askUsers: AskUserRequest[];
  exitPlans: ExitPlanRequest[];
}

// Operations on sessions

export interface ForkSessionInput {
  sessionId: string;
  /** The finished answer from which the new session goes on. */
  upToMessageUuid: string;
  /** The model of the new session; the source's when absent. */
  modelId?: string;
}

export interface RewindSessionInput {
  sessionId: string;
  /** The answer to go back to. */
  assistantMessageUuid: string;
}

export interface FileRewindResult {
  canRewind: boolean;
  /** The files that were restored or deleted. */
  filesChanged?: string[];
  error?: string;
}

export interface RewindSessionResult {
  /** How many messages the transcript still has. */
  remainingMessages: number;
  fileRewind: FileRewindResult;
}

export interface MoveSessionToWorkspaceInput {
  sessionId: string;
  targetWorkspaceId: string;
}

export interface GenerateAgentTitleInput {
  channelId: string;
  modelId: string;
  userMessage: string;
  sessionId?: string;
}

/** A session whose transcript holds the searched text. */
export interface AgentSessionSearchHit {
  sessionId: string;
  sessionTitle: string;
  messageId: string;
  role: "user" | "assistant" | "tool" | "status";
  snippet: string;
  /** Where the match begins in the snippet, and how long it is. */
  matchStart: number;
  matchLength: number;
  archived?: boolean;
}

export interface SessionReferenceSearchInput {
  workspaceId?: string;
  query?: string;
  limit?: number;
  excludeSessionId?: string;
}

/** A session that a message may refer to. */
export interface SessionReferenceResult {
  sessionId: string;
  title: string;
  workspaceName?: string;
  workspaceSlug?: string;
  updatedAt: number;
  matchSource: "recent" | "title" | "message";
  /** Only with `matchSource` "message". */
  snippet?: string;
}
