// The scheduled tasks as the rest of the core holds them. Made once at start; requests and tools take them from here.
import { agentServices } from "../run/service-access.ts";
import { AutomationScheduler, type SchedulerNeeds } from "./automation-scheduler.ts";
import { AutomationStore } from "./automation-store.ts";

export interface Automations {
  store: AutomationStore;
  scheduler: AutomationScheduler;
}

let connected: Automations | undefined;

export function connectAutomations(needs: SchedulerNeeds): Automations {
  const store = new AutomationStore(needs.now);
  connected = { store, scheduler: new AutomationScheduler(store, needs) };
  return connected;
}

export function getAutomations(): Automations {
  if (!connected) throw new Error("定时任务服务尚未就绪");
  return connected;
}

/** After every change. */
export const tellAutomationsChanged = () => agentServices().tellWindows("automation:changed");
