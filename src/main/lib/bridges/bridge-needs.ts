// What a bot needs of the running program.
import type { HostWindow } from "../../../host/host.ts";
import type { AgentServices } from "../run/contracts.ts";
import type { LastWords } from "./chat-waits.ts";

export interface BridgeNeeds {
  agents: Pick<AgentServices, "sessions" | "agent" | "events" | "tellWindows" | "permissions" | "questions" | "plans">;
  getMainWindow(): HostWindow | null;
  lastWords: LastWords;
}
