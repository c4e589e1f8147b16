// Puts an agent process together: its data folders, the run driver, and the line to the core, which hands it a message port.
import { isAbsolute } from "node:path";
import { AGENT_RUNTIME_PORT_MESSAGE, AGENT_RUNTIME_PROTOCOL_VERSION } from "@velmora/shared/types/agent-runtime.ts";
import { connectToParent } from "../host/utility/parent.ts";
import { PiAgentAdapter } from "../main/lib/adapters/pi-agent-adapter.ts";
import { loadAgentLoop } from "../main/lib/agent-loop/agent-loop.ts";
import { configureVelmoraDataPaths, getSdkConfigDir } from "../main/lib/storage/config-paths.ts";
import { dataPathsBelow } from "../main/lib/storage/data-paths.ts";
import { AgentRuntime } from "./agent-runtime.ts";

const root = process.env.VELMORA_PERSONAL_RUNTIME_ROOT;
if (!root || !isAbsolute(root)) throw new Error("Personal runtime needs an isolated account root");
configureVelmoraDataPaths(dataPathsBelow(root));
// The longest part of the start begins before the query arrives.
loadAgentLoop(getSdkConfigDir()).catch((error) => exitWith("Personal runtime initialization failed", error));

const runtime = new AgentRuntime(new PiAgentAdapter(), (code) => process.exit(code));
const parent = connectToParent((value, ports) => {
  const message = value as { type?: string; protocolVersion?: number } | null;
  if (message?.type !== AGENT_RUNTIME_PORT_MESSAGE) return;
  const port = ports[0];
  if (message.protocolVersion !== AGENT_RUNTIME_PROTOCOL_VERSION || !port) {
    return exitWith("[AgentRuntime] invalid port bootstrap message", value);
  }
  runtime.attachPort(port);
});
if (!parent) exitWith("[AgentRuntime] parent port is unavailable");

function exitWith(reason: string, details: unknown = ""): void {
  console.error(reason, details);
  process.exit(1);
}
