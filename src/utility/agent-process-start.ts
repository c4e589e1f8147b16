// Builds an agent process: its data folders, the adapter, and the connection to the core through a message port.
import { isAbsolute } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { AGENT_RUNTIME_PORT_MESSAGE, AGENT_RUNTIME_PROTOCOL_VERSION } from "@velmora/shared/channels/agent-process.ts";
import { connectToParent } from "../host/utility/parent.ts";
import { PiAgentAdapter } from "../main/lib/adapters/pi-agent-adapter.ts";
import { rehearse } from "../main/lib/adapters/rehearsal.ts";
import { type AgentLoop, loadAgentLoop } from "../main/lib/agent-loop/agent-loop.ts";
import { configureVelmoraDataPaths, getSdkConfigDir } from "../main/lib/storage/config-paths.ts";
import { dataPathsBelow } from "../main/lib/storage/data-paths.ts";
import { AgentProcessServer } from "./agent-process-server.ts";

/** If the process was started for a query, that has arrived by then. */
const SPARE_AFTER_MS = 200;

const root = process.env.VELMORA_PERSONAL_RUNTIME_ROOT;
if (!root || !isAbsolute(root)) throw new Error("Personal runtime needs an isolated account root");
configureVelmoraDataPaths(dataPathsBelow(root));

const server = new AgentProcessServer(new PiAgentAdapter(), (code) => process.exit(code));
// Loads the library before the query arrives, since this takes longest.
loadAgentLoop(getSdkConfigDir()).then(prepareForQuery, (error) =>
  exitWith("Personal runtime initialization failed", error),
);

const parent = connectToParent(
  (value, ports) => {
    const message = value as { type?: string; protocolVersion?: number } | null;
    if (message?.type !== AGENT_RUNTIME_PORT_MESSAGE) return;
    const port = ports[0];
    if (message.protocolVersion !== AGENT_RUNTIME_PROTOCOL_VERSION || !port) {
      return exitWith("[AgentRuntime] invalid port bootstrap message", value);
    }
    server.attachPort(port);
  },
  // The run is saved before this returns, with what the reply says so far.
  () => void server.leave(),
);
if (!parent) exitWith("[AgentRuntime] parent port is unavailable");

/** Only done if there is no query yet. */
async function prepareForQuery(loop: AgentLoop): Promise<void> {
  await pause(SPARE_AFTER_MS);
  await rehearse(loop, getSdkConfigDir(), () => server.isWaiting).catch((error) =>
    console.warn("[AgentRuntime] rehearsal failed:", error),
  );
}

function exitWith(reason: string, details: unknown = ""): void {
  console.error(reason, details);
  process.exit(1);
}
