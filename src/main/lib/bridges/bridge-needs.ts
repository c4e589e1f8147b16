// What a bot needs of the running program.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { HostWindow } from "../../../host/host.ts";
import type { AgentServices } from "../run/contracts.ts";
import type { LastWords } from "./chat-waits.ts";

export interface BridgeNeeds {
  agents: Pick<AgentServices, "sessions" | "agent" | "events" | "tellWindows">;
  getMainWindow(): HostWindow | null;
  lastWords: LastWords;
}

/** Creates a session for a chat, and shows it in the desktop's list at once. */
export function createChatSession(
  { agents, getMainWindow }: Pick<BridgeNeeds, "agents" | "getMainWindow">,
  input: { title?: string; channelId: string; workspaceId?: string },
): AgentSessionMeta {
  const session = agents.sessions.createAgentSession(input);
  const page = getMainWindow()?.page;
  if (page?.alive()) page.send("agent:title-updated", { sessionId: session.id, title: session.title });
  return session;
}
