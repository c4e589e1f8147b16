// Lets the stop, pause and resume of a conversation reach its workflows. What does that is loaded when it is first asked.

import type { Host } from "../../host/host.ts";
import type { AgentServices } from "../lib/run/contracts.ts";
import type { RunHooks } from "../lib/run/run-needs.ts";
import { tellWindows } from "../lib/streams/tell-windows.ts";
import { connectWorkflowContext } from "../lib/workflow/workflow-context.ts";

const runs = () => import("../lib/workflow/session-runs.ts");

export function connectWorkflows(
  host: Host,
  agents: AgentServices,
): Pick<RunHooks, "controlSessionWorkflows" | "controlWorkflowOfStep" | "cancelWorkflowForChild"> {
  connectWorkflowContext({
    ...agents,
    push: (name, ...args) => tellWindows(host.windows.all(), name, ...args),
  });
  return {
    controlSessionWorkflows: async (...call) => (await runs()).controlSessionWorkflows(...call),
    controlWorkflowOfStep: async (...call) => (await runs()).controlWorkflowOfStep(...call),
    cancelWorkflowForChild: async (...call) => (await runs()).cancelWorkflowForChild(...call),
  };
}
