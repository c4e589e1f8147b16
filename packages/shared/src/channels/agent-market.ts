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
import type { ByChannel, Request } from "./request.ts";

/**
 * Pages call these functions with separate arguments. If a request has `names`, the arguments are sent as one record
 * with these members. Otherwise, the first argument is the record.
 */
interface MarketRequest<Channel extends string, Names extends readonly string[], Call> extends Request<Channel, Call> {
  readonly names: Names;
}

function marketRequest<Channel extends string, Names extends string[]>(channel: Channel, ...names: Names) {
  return {
    as: <Call extends (input: never) => unknown>(): MarketRequest<Channel, Names, Call> => ({
      channel,
      names,
      size: 1,
    }),
  };
}

export const AGENT_MARKET_REQUESTS = {
  getState: marketRequest("agent-market:state").as<() => AgentMarketState>(),
  /** Returns the built-in main agent first. */
  listAgents: marketRequest("agent-market:agents:list").as<() => AgentPersona[]>(),
  createAgent: marketRequest("agent-market:agents:create").as<(input: CreateAgentPersonaInput) => AgentPersona>(),
  updateAgent: marketRequest("agent-market:agents:update", "id", "updates").as<
    (input: UpdateAgentPersonaInput) => AgentPersona
  >(),
  deleteAgent: marketRequest("agent-market:agents:delete", "id").as<(input: AgentIdInput) => Nothing>(),
  listLibrary: marketRequest("agent-market:library:list").as<() => LibrarySkillView[]>(),
  createLibrarySkill:
    marketRequest("agent-market:library:create").as<(input: CreateLibrarySkillInput) => LibrarySkillView>(),
  getLibrarySkill: marketRequest("agent-market:library:get", "slug").as<
    (input: LibrarySkillSlugInput) => LibrarySkillDetail
  >(),
  updateLibrarySkill:
    marketRequest("agent-market:library:update").as<(input: UpdateLibrarySkillInput) => LibrarySkillView>(),
  setLibrarySkillEnabled: marketRequest("agent-market:library:set-enabled", "slug", "enabled").as<
    (input: SetLibrarySkillEnabledInput) => Nothing
  >(),
  removeLibrarySkill: marketRequest("agent-market:library:remove", "slug").as<
    (input: LibrarySkillSlugInput) => Nothing
  >(),
  setWorkspaceLibrarySkillEnabled: marketRequest(
    "agent-market:library:set-workspace-enabled",
    "workspaceSlug",
    "slug",
    "enabled",
  ).as<(input: SetWorkspaceLibrarySkillEnabledInput) => Nothing>(),
  /** Assigns a specialist to a session, which can't be changed later. */
  assignSessionSpecialist: marketRequest("agent-market:sessions:assign-specialist", "sessionId", "agentId").as<
    (input: AssignSessionSpecialistInput) => AgentSessionMeta
  >(),
  getMarket: marketRequest("agent-market:market:view").as<() => MarketView>(),
  addMarketAgents: marketRequest("agent-market:market:add-agents", "templateIds").as<
    (input: MarketAddAgentsInput) => MarketInstallResult
  >(),
  installMarketSkill: marketRequest("agent-market:market:install-skill", "skillId").as<
    (input: MarketInstallSkillInput) => MarketInstallResult
  >(),
};

export type AgentMarketRequests = ByChannel<typeof AGENT_MARKET_REQUESTS>;

type PageCall<Entry> =
  Entry extends MarketRequest<string, infer Names, infer Call extends (input: never) => unknown>
    ? (
        ...args: Names extends readonly []
          ? Parameters<Call>
          : { [Index in keyof Names]: Parameters<Call>[0][Names[Index] & keyof Parameters<Call>[0]] }
      ) => Promise<ReturnType<Call>>
    : never;

/** The functions that pages call. */
export type AgentMarketBridge = {
  readonly [Member in keyof typeof AGENT_MARKET_REQUESTS]: PageCall<(typeof AGENT_MARKET_REQUESTS)[Member]>;
};
