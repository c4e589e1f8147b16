// Lets runs use specialists and hand work to children.
import type { Host } from "../../host/host.ts";
import { connectDelegation } from "../lib/delegation/connect-delegation.ts";
import type { AgentServices } from "../lib/run/contracts.ts";
import type { RunHooks } from "../lib/run/run-needs.ts";
import { connectSpecialists } from "../lib/specialists/connect-specialists.ts";
import { tellWindows } from "../lib/streams/tell-windows.ts";

export function connectSpecialistsAndDelegation(
  host: Host,
  agents: AgentServices,
): Pick<RunHooks, "specialists" | "delegation"> {
  return {
    specialists: connectSpecialists(agents.agent),
    delegation: connectDelegation({
      ...agents,
      notifyCapabilitiesChanged() {
        try {
          tellWindows(host.windows.all(), "agent:capabilities-changed");
        } catch (error) {
          // The change itself has been made.
          console.warn("[专员管理] 通知窗口刷新失败:", error);
        }
      },
    }),
  };
}
