// All running work is paused before the program quits, and before the person signs out.
import { allowWorkflows, interruptAllWorkflows } from "../lib/workflow/workflow-context.ts";
import { suspendWork } from "./quit.ts";
import type { QuitStep, StartContext } from "./start-context.ts";

export const PAUSE_STEPS: readonly QuitStep[] = [
  // No task may begin while the others are being paused.
  { name: "stopScheduler", run: ({ services }) => services.automations.scheduler.stopScheduler() },
  // Before the agents, so that their steps are paused as part of their runs.
  { name: "interruptAllWorkflows", run: interruptAllWorkflows },
  { name: "suspendAllAgents", run: ({ services }) => services.agents.agent.suspendAllAgents() },
];

/** What it gives lets work begin again. What was paused waits for the person. */
export async function holdWork(context: StartContext): Promise<() => void> {
  await suspendWork(PAUSE_STEPS, context);
  return () => {
    allowWorkflows();
    context.services.automations.scheduler.startScheduler();
  };
}
