// Pauses all running work before the program quits or the person signs out.
import { suspendWork } from "./quit.ts";
import type { QuitStep, StartContext } from "./start-context.ts";

export const PAUSE_STEPS: readonly QuitStep[] = [
  // Comes first, so that no task starts while the others are being paused.
  { name: "stopScheduler", run: ({ services }) => services.automations.scheduler.stopScheduler() },
  // Comes before the agents, so that the steps are paused as part of their workflow.
  { name: "interruptAllWorkflows", run: ({ services }) => services.workflows.interruptAll() },
  { name: "suspendAllAgents", run: ({ services }) => services.agents.agent.suspendAllAgents() },
];

/** Returns a function that allows work to start again. What was paused stays so until the person resumes it. */
export async function holdWork(context: StartContext): Promise<() => void> {
  await suspendWork(PAUSE_STEPS, context);
  return () => {
    context.services.workflows.isHeld = false;
    context.services.automations.scheduler.startScheduler();
  };
}
