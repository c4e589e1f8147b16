// Workflows: scripts that let several agents work on one task, as drafts of a conversation, as saved definitions, and as
// runs.

export interface WorkflowParameter {
  /** The name under which the script reads the value. */
  key: string;
  label: string;
  type: "text" | "number" | "file" | "folder";
  description?: string;
  /** Only false makes it optional. */
  required?: boolean;
  defaultValue?: string | number;
}

export interface WorkflowDefinition {
  name: string;
  description: string;
  script: string;
  parameters: WorkflowParameter[];
  /** Role name to specialist id. */
  specialists?: Record<string, string>;
}

/** Phases, actors and steps as the compiler found them in the script. */
export interface WorkflowPreview {
  phases: string[];
  /** One for each `agent(…)` in the script. */
  actors: { id: string; name: string }[];
  /** A step that may run on several actors or in several phases is listed once for each. `actorId` may name no actor. */
  steps: { id: string; actorId: string; label: string; phase?: string }[];
  /** Between steps. A loop gives cycles, and edges from a step to itself. */
  dependencies: { from: string; to: string }[];
}

export interface WorkflowDraft extends WorkflowDefinition {
  /** Also the id of its run. */
  id: string;
  sessionId: string;
  preview: WorkflowPreview;
  createdAt: number;
  updatedAt: number;
  /** The saved workflow it came from, or was last saved as. */
  sourceWorkflowId?: string;
  sourceVersion?: number;
  /** Values for this run only. They replace the defaults, and are not saved. */
  values?: WorkflowValues;
  /** Set when the draft was run. It can no longer be changed then. */
  runId?: string;
}

export interface SavedWorkflow extends WorkflowDefinition {
  id: string;
  /** Grows with every save. */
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
  /** Actor name to specialist id. */
  specialists?: Record<string, string>;
  draftId?: string;
  sourceWorkflowId?: string;
  sourceVersion?: number;
}

/** An open request of one of a run's sessions, which the user can answer from the run's card. */
export interface WorkflowPendingAction {
  requestId: string;
  sessionId: string;
  /** A question to the user, a tool approval, or a plan to approve. */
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
  /** The beginning of its result. */
  summary?: string;
}

export interface WorkflowRunView {
  id: string;
  sessionId: string;
  name: string;
  startedAt: number;
  completedAt?: number;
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
  /** The error as the agent needs it to mend the script. Absent if it doesn't differ from `error`. */
  scriptError?: string;
  /** Files that the result names. */
  artifacts: string[];
}

export type WorkflowControl = "pause" | "resume" | "cancel";

/** Opens the message with which a finished run goes back to its conversation; never shown. */
export const WORKFLOW_RESULT_MARKER = "<!--VELMORA_WORKFLOW_RESULT-->";
