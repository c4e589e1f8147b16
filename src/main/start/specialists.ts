// Lets runs use specialists and hand work to children.
import { connectDelegation } from "../lib/delegation/connect-delegation.ts";
import { connectSpecialists } from "../lib/specialists/connect-specialists.ts";
import type { StartContext } from "./start-context.ts";

export function connectSpecialistsAndDelegation({ host, services: { agents, later } }: StartContext): void {
  later.specialists = connectSpecialists(agents.agent);
  later.delegation = connectDelegation({
    ...agents,
    notifyCapabilitiesChanged() {
      try {
        for (const { page } of host.windows.all()) if (page.alive()) page.send("agent:capabilities-changed");
      } catch (error) {
        // The change itself has been made.
        console.warn("[专员管理] 通知窗口刷新失败:", error);
      }
    },
  });
}
