// Workflows: scripts that let several agents work on one task. They can be drafts in a conversation, saved definitions,
// or runs.

export interface WorkflowParameter {
  /** The name under which the script reads the value. */
  key: string;
  label: string;
  type: "text" | "number" | "file" | "folder";
  description?: string;
  /** The value is only optional if this is false. */
  required?: boolean;
  defaultValue?: string | number;
}

export interface WorkflowDefinition {
  name: string;
  description: string;
  script: string;
  parameters: WorkflowParameter[];
  /** The id of the specialist for each role, by the name of the role. */
  specialists?: Record<string, string>;
}

/** The phases, actors and steps that the compiler has found in the script. */
export interface WorkflowPreview {
  phases: string[];
  /** One for each call of `agent(…)` in the script. */
  actors: { id: string; name: string }[];
  /**
   * If a step can run on several actors or in several phases, it is listed for each of them. Its `actorId` may not be
   * among the actors.
   */
  steps: { id: string; actorId: string; label: string; phase?: string }[];
  /** Which steps depend on which. In a loop, they can depend on each other, and on themselves. */
  dependencies: { from: string; to: string }[];
}

export interface WorkflowDraft extends WorkflowDefinition {
  /** The id of the draft, and also of its run. */
  id: string;
  sessionId: string;
  preview: WorkflowPreview;
  createdAt: number;
  updatedAt: number;
  /** The saved workflow from which the draft was made, or as which it was last saved. */
  sourceWorkflowId?: string;
  sourceVersion?: number;
  /** The values for this run. They are used instead of the defaults, and aren't saved. */
  values?: WorkflowValues;
  /** Present after the draft was run. It can't be changed any more then. */
  runId?: string;
}

export interface SavedWorkflow extends WorkflowDefinition {
  id: string;
  /** Increases each time the workflow is saved. */
  version: number;
  preview: WorkflowPreview;
  createdAt: number;
  updatedAt: number;
}

export type WorkflowValues = Record<string, string | number>;

export interface WorkflowRunInput {
  sessionId: string;
  name: string;
  script: string;
  args: Record<string, unknown>;
  /** The id of the specialist for each actor, by the name of the actor. */
  specialists?: Record<string, string>;
  draftId?: string;
  sourceWorkflowId?: string;
  sourceVersion?: number;
}

/** A question or request in one of a run's sessions, which the user can answer on the run's card. */
export interface WorkflowPendingAction {
  requestId: string;
  sessionId: string;
  /** Whether the agent asks a question, or needs permission for a tool or approval of a plan. */
  kind: "question" | "permission" | "plan";
}

export interface WorkflowStepView {
  id: string;
  name: string;
  /** Empty while the step has no session. */
  sessionId: string;
  specialist: boolean;
  model?: string;
  modelNote?: string;
  status: string;
  /** The beginning of the step's result. */
  summary?: string;
}

export interface WorkflowRunView {
  id: string;
  sessionId: string;
  name: string;
  startedAt: number;
  completedAt?: number;
  /** When the present pause began, and how long all earlier ones took. */
  pausedAt?: number;
  pausedMs?: number;
  draftId?: string;
  sourceWorkflowId?: string;
  sourceVersion?: number;
  status: "running" | "waiting" | "paused" | "completed" | "failed" | "cancelled";
  phase: string;
  phases: string[];
  pendingActions: WorkflowPendingAction[];
  completedSteps: number;
  steps: WorkflowStepView[];
  result?: unknown;
  error?: string;
  /** The error with the details that the agent needs to correct the script. Absent if it is the same as `error`. */
  scriptError?: string;
  /** The files that the result names. */
  artifacts: string[];
}

export type WorkflowControl = "pause" | "resume" | "cancel";

/** The beginning of the message with which a conversation gets the result of its run. Never shown. */
export const WORKFLOW_RESULT_MARKER = "<!--VELMORA_WORKFLOW_RESULT-->";
