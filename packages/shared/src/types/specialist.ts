// Specialists, also called personas: agents with instructions, skills and MCP servers of their own.
import * as z from "zod";
import { maxUnits } from "../utils/schema.ts";
import { mcpServersSchema } from "./mcp.ts";
import { skillSlugSchema } from "./skill-library.ts";

/**
 * The id of the main agent. It is the first in the list of specialists, can't be changed, and is never assigned to a
 * session.
 */
export const BUILTIN_VELMORA_AGENT_ID = "velmora";

/** The library skills that a specialist may use. */
export const skillSelectionSchema = z.union([z.literal("all"), z.array(skillSlugSchema).max(200)]);

export type SkillSelection = z.infer<typeof skillSelectionSchema>;

/** A specialist as it is stored and shown. */
export const agentPersonaSchema = z.object({
  /** If absent, the specialist is enabled. */
  enabled: z.boolean().optional(),
  id: z.string(),
  name: z.string(),
  /** An emoji, or the key of the main agent's picture. */
  avatar: z.string(),
  description: z.string(),
  instructions: z.string(),
  skills: skillSelectionSchema,
  /** Ids of MCP presets. */
  connections: z.array(z.string()).optional(),
  mcpServers: z.record(z.string(), z.looseObject({ type: z.string(), enabled: z.boolean() })).optional(),
  /** The model that the specialist's runs try first. */
  defaultModelId: z.string().optional(),
  source: z.discriminatedUnion("type", [
    z.object({ type: z.literal("builtin") }),
    z.object({ type: z.literal("market"), templateId: z.string(), templateVersion: z.string() }),
    z.object({ type: z.literal("custom") }),
    z.object({ type: z.literal("imported") }),
  ]),
  createdAt: z.number(),
  updatedAt: z.number(),
});

export type AgentPersona = z.infer<typeof agentPersonaSchema>;

/** A copy of a specialist in the record of a session. It stays the same if the specialist is changed later. */
export interface SpecialistSnapshot {
  id: string;
  name: string;
  avatar: string;
  instructions: string;
  skills: SkillSelection;
  connections?: string[];
  /** When the specialist was last changed before the copy was made. */
  personaUpdatedAt: number;
}

// What requests may contain: skills are always listed one by one, and all texts have a maximum length.

export const createAgentPersonaInputSchema = z.strictObject({
  enabled: z.boolean().optional(),
  name: z.string().trim().min(1).check(maxUnits(40)),
  avatar: z.string().check(maxUnits(64)),
  description: z.string().check(maxUnits(200, "一句话简介")),
  instructions: z.string().check(maxUnits(20_000, "工作说明")),
  skills: z.array(skillSlugSchema).max(200),
  connections: z.array(z.string().trim().min(1).max(128)).max(50).optional(),
  mcpServers: mcpServersSchema.optional(),
  defaultModelId: z.string().trim().min(1).max(200).optional(),
});

export type CreateAgentPersonaInput = z.infer<typeof createAgentPersonaInputSchema>;

const id = z.string().trim().min(1);

export const updateAgentPersonaInputSchema = z.strictObject({
  id,
  updates: createAgentPersonaInputSchema.partial(),
});

export type UpdateAgentPersonaInput = z.infer<typeof updateAgentPersonaInputSchema>;

export const agentIdInputSchema = z.strictObject({ id });

export type AgentIdInput = z.infer<typeof agentIdInputSchema>;

export const assignSessionSpecialistInputSchema = z.strictObject({ sessionId: id, agentId: id });

export type AssignSessionSpecialistInput = z.infer<typeof assignSessionSpecialistInputSchema>;
