// Where the agent loop runs: in an agent process per run, or in the core, where it is easier to debug.
import type { Utility } from "../../../host/host.ts";
import { PiUtilityAdapter } from "../adapters/pi-utility-adapter.ts";
import type { AgentAdapter } from "../run/agent-adapter.ts";
import { withProcessStarter } from "../run/process-starter.ts";

const RUNS_IN_CORE = ["in-process", "off"];

export async function createAgentAdapter(utility: Utility): Promise<AgentAdapter> {
  if (!RUNS_IN_CORE.includes(process.env.VELMORA_AGENT_RUNTIME ?? "")) {
    return new PiUtilityAdapter(withProcessStarter(utility));
  }
  // Imported here and not at the top, because the agent loop takes long to load.
  const { PiAgentAdapter } = await import("../adapters/pi-agent-adapter.ts");
  return new PiAgentAdapter();
}
