// Lets the stop, pause and resume of a conversation reach its workflows. What does that is loaded when it is first asked.
import type { RunHooks } from "../lib/run/run-needs.ts";

const runs = () => import("../lib/workflow/session-runs.ts");

export const workflowHooks: Pick<
  RunHooks,
  "controlSessionWorkflows" | "controlWorkflowOfStep" | "cancelWorkflowForChild"
> = {
  controlSessionWorkflows: async (...call) => (await runs()).controlSessionWorkflows(...call),
  controlWorkflowOfStep: async (...call) => (await runs()).controlWorkflowOfStep(...call),
  cancelWorkflowForChild: async (...call) => (await runs()).cancelWorkflowForChild(...call),
};
