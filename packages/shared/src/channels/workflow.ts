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
import { type ByChannel, request } from "./request.ts";

export const WORKFLOW_REQUESTS = {
  /** Returns the id of the run. */
  startWorkflow: request("workflow:start").as<(input: WorkflowRunInput) => string>(1),
  /** Without a session, returns the latest runs of all conversations. */
  listWorkflowRuns: request("workflow:list").as<(sessionId?: string) => WorkflowRunView[]>(1),
  controlWorkflow: request("workflow:control").as<(id: string, action: WorkflowControl) => Nothing>(2),
  /** Returns null if the user has cancelled. */
  selectWorkflowPath: request("workflow:select-path").as<(kind: "file" | "folder") => string | null>(1),
  listWorkflowDrafts: request("workflow:drafts").as<(sessionId: string) => WorkflowDraft[]>(1),
  /** Checks a definition and creates a draft of it. If the id of a draft is given, changes that draft. */
  prepareWorkflow:
    request("workflow:prepare").as<(sessionId: string, spec: WorkflowDefinition, draftId?: string) => WorkflowDraft>(3),
  /** Creates a draft from a saved workflow. */
  prepareSavedWorkflow: request("workflow:prepare-saved").as<(sessionId: string, id: string) => WorkflowDraft>(2),
  /** Returns the id of the run, which is the same as that of the draft. */
  runWorkflowDraft: request("workflow:run-draft").as<(id: string, values: WorkflowValues) => string>(2),
  saveWorkflowDraft: request("workflow:save-draft").as<(id: string, name?: string) => SavedWorkflow>(2),
  listSavedWorkflows: request("workflow:saved").as<() => SavedWorkflow[]>(0),
  deleteSavedWorkflow: request("workflow:delete-saved").as<(id: string) => Nothing>(1),
  dismissWorkflowDraft: request("workflow:dismiss-draft").as<(id: string) => Nothing>(1),
};

export type WorkflowRequests = ByChannel<typeof WORKFLOW_REQUESTS>;

/** Sent to all windows. */
export interface WorkflowEvents {
  /** The drafts or runs of this session have changed. */
  "workflow:changed": [sessionId: string];
  "workflow:library-changed": [];
}
