// Lets the stop, pause and resume of a conversation reach its workflows. What does that is loaded when it is first asked.
import { connectWorkflowContext } from "../lib/workflow/workflow-context.ts";
import type { StartContext } from "./start-context.ts";

const runs = () => import("../lib/workflow/session-runs.ts");

export function connectWorkflows({ host, services: { agents, later } }: StartContext): void {
  connectWorkflowContext({
    ...agents,
    push(name, ...args) {
      for (const { page } of host.windows.all()) if (page.alive()) page.send(name, ...args);
    },
  });
  later.controlSessionWorkflows = async (sessionId, action) =>
    (await runs()).controlSessionWorkflows(sessionId, action);
  later.controlWorkflowOfStep = async (sessionId, action) => (await runs()).controlWorkflowOfStep(sessionId, action);
  later.cancelWorkflowForChild = async (sessionId) => (await runs()).cancelWorkflowForChild(sessionId);
}
