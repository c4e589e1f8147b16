// The market, from which people add ready-made specialists and skills.
import * as z from "zod";
import type { AgentPersona } from "./specialist.ts";

/** Whether specialists and the market are switched on, and the skill library has been set up. */
export const agentMarketStateSchema = z.object({ previewEnabled: z.boolean(), libraryMigrated: z.boolean() });

export type AgentMarketState = z.infer<typeof agentMarketStateSchema>;

export const marketAddAgentsInputSchema = z.strictObject({
  templateIds: z.array(z.string().trim().min(1).max(64)).min(1).max(20),
});

export type MarketAddAgentsInput = z.infer<typeof marketAddAgentsInputSchema>;

export const marketInstallSkillInputSchema = z.strictObject({ skillId: z.string().trim().min(1).max(128) });

export type MarketInstallSkillInput = z.infer<typeof marketInstallSkillInputSchema>;

export interface MarketAgentTemplate {
  id: string;
  version: string;
  name: string;
  avatar: string;
  category: string;
  description: string;
  capabilities: string[];
  instructions: string;
  /** Ids of market skills. */
  skills: string[];
  /** Ids of MCP presets. */
  connections?: string[];
  examplePrompts: string[];
  tags: string[];
  featured?: true;
  updatedAt: string;
}

/** Several specialists that are added together. */
export interface MarketBundle {
  id: string;
  name: string;
  category: string;
  description: string;
  agentIds: string[];
}

export interface CatalogSkill {
  id: string;
  name: string;
  category: string;
  description: string;
  publisher: string;
  sourceUrl?: string;
  requirements?: string;
  package: { type: "default" | "curated"; slug: string };
}

export interface MarketSkill extends CatalogSkill {
  /** The version of the skill that would be installed. */
  version: string;
}

/** An MCP preset as the market shows it. */
export interface MarketConnection {
  id: string;
  name: string;
  mark: string;
  color: string;
  category: string;
  description: string;
}

export interface MarketCatalog {
  version: string;
  categories: string[];
  agents: MarketAgentTemplate[];
  bundles: MarketBundle[];
  skills: CatalogSkill[];
  connections: MarketConnection[];
}

export interface MarketView {
  catalog: MarketCatalog & { skills: MarketSkill[] };
  /** For each template that was added, the id of the first specialist that was made from it. */
  addedAgents: Record<string, string>;
  /** For each market skill in the library, whether it is switched on there. */
  installedSkills: Record<string, boolean>;
  /** Whether the skill library has been set up. */
  libraryReady: boolean;
}

/** What was added, and the skills that were needed for it. Both have the names that people see. */
export interface MarketInstallResult {
  added: AgentPersona[];
  installedSkills: string[];
  /** Skills that are needed and already in the library, but switched off there. */
  disabledSkills: string[];
}
