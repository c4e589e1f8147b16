// Gives tools access to the agent services, which are created far away from them.
import type { AgentServices } from "./contracts.ts";

let services: AgentServices | undefined;

/** Called once, at start. */
export function setAgentServices(made: AgentServices): void {
  services = made;
}

export function agentServices(): AgentServices {
  if (!services) throw new Error("Agent 服务尚未就绪");
  return services;
}

export const sessionOf = (sessionId: string) => agentServices().sessions.getAgentSessionMeta(sessionId);
