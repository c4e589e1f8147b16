// What is paused and stopped when the program quits, in this order.
import { disposePiMcpConnections } from "../lib/tools/mcp-tools.ts";
import type { QuitSteps } from "./quit.ts";

export const QUIT_STEPS: QuitSteps = {
  suspend: [],
  cleanUp: [{ name: "disposePiMcpConnections", run: disposePiMcpConnections }],
};
