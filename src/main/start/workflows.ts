// Stops, pauses and resumes the workflows of a conversation together with it. Their code is loaded when it is first
// needed.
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
