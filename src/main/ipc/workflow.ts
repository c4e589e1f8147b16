// Requests about workflows: drafts, the library and runs. The stores check each id before they use it in a path.
import type { WorkflowRequests } from "@velmora/shared/channels/workflow.ts";
import type { Handlers, IpcContext } from "./handlers.ts";

const drafts = () => import("../lib/workflow/drafts.ts");

const PICKERS = new Map([
  ["file", { title: "选择这次处理的资料" }],
  ["folder", { title: "选择工作文件夹", folders: true }],
]);

export function workflowHandlers({ host, services: { workflows } }: IpcContext): Handlers<keyof WorkflowRequests> {
  return {
    "workflow:start": async (_from, input) =>
      (await import("../lib/workflow/run-service.ts")).startWorkflow(workflows, input),
    "workflow:list": (_from, sessionId) => workflows.list(sessionId ?? undefined),
    "workflow:control": (_from, id, action) => workflows.control(id, action),
    async "workflow:select-path"({ window }, kind) {
      const picker = PICKERS.get(kind);
      if (!picker) throw new Error("请选择文件或文件夹");
      const [path = null] = await host.dialogs.open(picker, window);
      return path;
    },
    "workflow:drafts": async (_from, sessionId) => (await drafts()).listWorkflowDrafts(String(sessionId)),
    "workflow:prepare": async (_from, sessionId, spec, id) =>
      (await drafts()).prepareWorkflow(workflows, sessionId, spec, id),
    "workflow:prepare-saved": async (_from, sessionId, id) =>
      (await drafts()).prepareSavedWorkflow(workflows, sessionId, id),
    "workflow:run-draft": async (_from, id, values) => (await drafts()).runWorkflowDraft(workflows, id, values ?? {}),
    "workflow:save-draft": async (_from, id, name) => (await drafts()).saveWorkflowDraft(workflows, id, name),
    "workflow:saved": async () => (await drafts()).listSavedWorkflows(),
    "workflow:delete-saved": async (_from, id) => (await drafts()).deleteSavedWorkflow(workflows, id),
    "workflow:dismiss-draft": async (_from, id) => (await drafts()).dismissWorkflowDraft(workflows, id),
  };
}
