// Specialists, the skill library and the market. A request carries one record or nothing; more arguments are refused.
import type { AgentSessionMeta } from "../types/agent-session.ts";
import type {
  AgentMarketState,
  MarketAddAgentsInput,
  MarketInstallResult,
  MarketInstallSkillInput,
  MarketView,
} from "../types/market.ts";
import type {
  CreateLibrarySkillInput,
  LibrarySkillDetail,
  LibrarySkillSlugInput,
  LibrarySkillView,
  SetLibrarySkillEnabledInput,
  SetWorkspaceLibrarySkillEnabledInput,
  UpdateLibrarySkillInput,
} from "../types/skill-library.ts";
import type {
  AgentIdInput,
  AgentPersona,
  AssignSessionSpecialistInput,
  CreateAgentPersonaInput,
  UpdateAgentPersonaInput,
} from "../types/specialist.ts";
import type { Nothing } from "./nothing.ts";

export const AGENT_MARKET_IPC_CHANNELS = {
  GET_STATE: "agent-market:state",
  LIST_AGENTS: "agent-market:agents:list",
  CREATE_AGENT: "agent-market:agents:create",
  UPDATE_AGENT: "agent-market:agents:update",
  DELETE_AGENT: "agent-market:agents:delete",
  LIST_LIBRARY: "agent-market:library:list",
  CREATE_LIBRARY_SKILL: "agent-market:library:create",
  GET_LIBRARY_SKILL: "agent-market:library:get",
  UPDATE_LIBRARY_SKILL: "agent-market:library:update",
  SET_LIBRARY_SKILL_ENABLED: "agent-market:library:set-enabled",
  REMOVE_LIBRARY_SKILL: "agent-market:library:remove",
  SET_WORKSPACE_LIBRARY_SKILL_ENABLED: "agent-market:library:set-workspace-enabled",
  ASSIGN_SESSION_SPECIALIST: "agent-market:sessions:assign-specialist",
  MARKET_VIEW: "agent-market:market:view",
  MARKET_ADD_AGENTS: "agent-market:market:add-agents",
  MARKET_INSTALL_SKILL: "agent-market:market:install-skill",
} as const;

export interface AgentMarketRequests {
  "agent-market:state": { args: []; reply: AgentMarketState };
  /** The built-in main agent comes first. */
  "agent-market:agents:list": { args: []; reply: AgentPersona[] };
  "agent-market:agents:create": { args: [input: CreateAgentPersonaInput]; reply: AgentPersona };
  "agent-market:agents:update": { args: [input: UpdateAgentPersonaInput]; reply: AgentPersona };
  "agent-market:agents:delete": { args: [input: AgentIdInput]; reply: Nothing };
  "agent-market:library:list": { args: []; reply: LibrarySkillView[] };
  "agent-market:library:create": { args: [input: CreateLibrarySkillInput]; reply: LibrarySkillView };
  "agent-market:library:get": { args: [input: LibrarySkillSlugInput]; reply: LibrarySkillDetail };
  "agent-market:library:update": { args: [input: UpdateLibrarySkillInput]; reply: LibrarySkillView };
  "agent-market:library:set-enabled": { args: [input: SetLibrarySkillEnabledInput]; reply: Nothing };
  "agent-market:library:remove": { args: [input: LibrarySkillSlugInput]; reply: Nothing };
  "agent-market:library:set-workspace-enabled": {
    args: [input: SetWorkspaceLibrarySkillEnabledInput];
    reply: Nothing;
  };
  "agent-market:sessions:assign-specialist": { args: [input: AssignSessionSpecialistInput]; reply: AgentSessionMeta };
  "agent-market:market:view": { args: []; reply: MarketView };
  "agent-market:market:add-agents": { args: [input: MarketAddAgentsInput]; reply: MarketInstallResult };
  "agent-market:market:install-skill": { args: [input: MarketInstallSkillInput]; reply: MarketInstallResult };
}
