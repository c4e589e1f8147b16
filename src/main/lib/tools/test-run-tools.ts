// The tools of a run, on services of their own over a fake desktop.
import { createFakeHost } from "../../../host/fake/fake-host.ts";
import { Automations } from "../automations/automations.ts";
import { ManagedBrowser } from "../browser/managed-browser.ts";
import { ComputerUse } from "../computer-use/computer-use.ts";
import { LiveDelegations } from "../delegation/delegation-records.ts";
import { agentServices } from "../run/service-access.ts";
import { createRunTools } from "./run-tools.ts";

export function createTestRunTools(host = createFakeHost(), delegations = new LiveDelegations()) {
  const browser = new ManagedBrowser({ host, getMainWindow: () => null });
  return createRunTools({
    browser,
    computerUse: new ComputerUse(host),
    delegations,
    get automations() {
      return new Automations({ agents: agentServices(), now: Date.now, tickMs: 1000, sendCard: async () => {} });
    },
  });
}
