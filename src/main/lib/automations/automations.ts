// The scheduled tasks for the rest of the core. Created once at start, and passed on to requests and tools.
import { AutomationScheduler, type SchedulerNeeds } from "./automation-scheduler.ts";
import { AutomationStore } from "./automation-store.ts";

export class Automations {
  readonly store: AutomationStore;
  readonly scheduler: AutomationScheduler;
  readonly #agents: SchedulerNeeds["agents"];

  constructor(needs: SchedulerNeeds) {
    this.store = new AutomationStore(needs.now);
    this.scheduler = new AutomationScheduler(this.store, needs);
    this.#agents = needs.agents;
  }

  /** Also tells the pages, unless `work` reports that nothing has changed. */
  change<Result>(work: (store: AutomationStore) => Result): Result {
    const result = work(this.store);
    if (result) this.#agents.tellWindows("automation:changed");
    return result;
  }
}
