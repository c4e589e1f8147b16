// What is paused and stopped when the program quits, in this order.
import { flushPersonalUsage } from "../../personal/store.ts";
import { disposePiMcpConnections } from "../lib/tools/mcp-tools.ts";
import type { QuitSteps } from "./quit.ts";

export const QUIT_STEPS: QuitSteps = {
  suspend: [
    { name: "suspendAllAgents", run: ({ services }) => services.agents.agent.suspendAllAgents() },
    { name: "flushPersonalUsage", run: () => flushPersonalUsage() },
  ],
  cleanUp: [
    { name: "stopWorkspaceWatcher", run: ({ services }) => services.watcher.stop() },
    { name: "disposePiMcpConnections", run: disposePiMcpConnections },
    { name: "destroyTray", run: ({ tray }) => tray.close() },
  ],
};
