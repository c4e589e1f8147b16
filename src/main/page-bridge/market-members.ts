// The group of the page bridge for specialists, the skill library and the market. Its requests carry exactly one value:
// a record made from the arguments, the one argument as it is, or nothing.
import type { AgentMarketBridge } from "@velmora/shared/channels/bridge/bridge.ts";
import type { AGENT_MARKET_IPC_CHANNELS } from "@velmora/shared/channels/index.ts";

type MarketChannel = (typeof AGENT_MARKET_IPC_CHANNELS)[keyof typeof AGENT_MARKET_IPC_CHANNELS];

/** The names under which the arguments travel; without names the first argument is the record itself. */
export const MARKET_MEMBERS: Record<keyof AgentMarketBridge, readonly [MarketChannel, ...names: string[]]> = {
  getState: ["agent-market:state"],
  listAgents: ["agent-market:agents:list"],
  createAgent: ["agent-market:agents:create"],
  updateAgent: ["agent-market:agents:update", "id", "updates"],
  deleteAgent: ["agent-market:agents:delete", "id"],
  listLibrary: ["agent-market:library:list"],
  createLibrarySkill: ["agent-market:library:create"],
  getLibrarySkill: ["agent-market:library:get", "slug"],
  updateLibrarySkill: ["agent-market:library:update"],
  setLibrarySkillEnabled: ["agent-market:library:set-enabled", "slug", "enabled"],
  removeLibrarySkill: ["agent-market:library:remove", "slug"],
  setWorkspaceLibrarySkillEnabled: ["agent-market:library:set-workspace-enabled", "workspaceSlug", "slug", "enabled"],
  assignSessionSpecialist: ["agent-market:sessions:assign-specialist", "sessionId", "agentId"],
  getMarket: ["agent-market:market:view"],
  addMarketAgents: ["agent-market:market:add-agents", "templateIds"],
  installMarketSkill: ["agent-market:market:install-skill", "skillId"],
};
