// Workflow drafts, saved workflows and runs.
import type {
  SavedWorkflow,
  WorkflowControl,
  WorkflowDefinition,
  WorkflowDraft,
  WorkflowRunInput,
  WorkflowRunView,
  WorkflowValues,
} from "../types/workflow.ts";
import type { Nothing } from "./nothing.ts";

export interface WorkflowRequests {
  /** Gives the run's id. */
  "workflow:start": { args: [input: WorkflowRunInput]; reply: string };
  /** Without a session: the most recent runs of all conversations. */
  "workflow:list": { args: [sessionId?: string]; reply: WorkflowRunView[] };
  "workflow:control": { args: [id: string, action: WorkflowControl]; reply: Nothing };
  "workflow:select-path": { args: [kind: "file" | "folder"]; reply: string | null };
  "workflow:drafts": { args: [sessionId: string]; reply: WorkflowDraft[] };
  /** With a draft's id, that draft is changed. */
  "workflow:prepare": {
    args: [sessionId: string, spec: WorkflowDefinition, draftId?: string];
    reply: WorkflowDraft;
  };
  "workflow:prepare-saved": { args: [sessionId: string, id: string]; reply: WorkflowDraft };
  /** Gives the run's id, which is the draft's. */
  "workflow:run-draft": { args: [id: string, values: WorkflowValues]; reply: string };
  "workflow:save-draft": { args: [id: string, name?: string]; reply: SavedWorkflow };
  "workflow:saved": { args: []; reply: SavedWorkflow[] };
  "workflow:delete-saved": { args: [id: string]; reply: Nothing };
  "workflow:dismiss-draft": { args: [id: string]; reply: Nothing };
}

/** To every window. */
export interface WorkflowEvents {
  /** The drafts or runs of this session have changed. */
  "workflow:changed": [sessionId: string];
  "workflow:library-changed": [];
}
