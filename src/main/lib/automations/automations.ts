// The scheduled tasks for the rest of the core. Created once at start, and passed on to requests and tools.
import type { AgentServices } from "../run/contracts.ts";
import { AutomationScheduler, type SchedulerNeeds } from "./automation-scheduler.ts";
import { AutomationStore } from "./automation-store.ts";

export class Automations {
  readonly agents: AgentServices;
  readonly store: AutomationStore;
  readonly scheduler: AutomationScheduler;

  constructor(needs: SchedulerNeeds) {
    this.agents = needs.agents;
    this.store = new AutomationStore(needs.now, () =>
      needs.agents.tellWindows("automation:changed", this.store.listAutomations()),
    );
    this.scheduler = new AutomationScheduler(this.store, needs);
  }
}
