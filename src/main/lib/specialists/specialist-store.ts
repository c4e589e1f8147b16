// The person's specialists, in "agents.json". Only the owner can read the file, since MCP servers may contain
// passwords. It is read each time. Callers must have checked what they pass in.
import { randomUUID } from "node:crypto";
import {
  type AgentPersona,
  agentPersonaSchema,
  BUILTIN_VELMORA_AGENT_ID,
  type CreateAgentPersonaInput,
} from "@velmora/shared/types/specialist.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { getAgentPersonasPath } from "../storage/config-paths.ts";
import { readJsonFileForUpdate, readJsonFileSafe, writeJsonFileAtomic } from "../storage/safe-file.ts";

const STORE_VERSION = 1;
const PRIVATE = 0o600;

/** The main agent, which isn't stored in the file. */
export const BUILTIN_VELMORA_AGENT: Readonly<AgentPersona> = Object.freeze({
  id: BUILTIN_VELMORA_AGENT_ID,
  name: "Velmora Agent",
  avatar: "quibby",
  description: "直接干活，也能把大活分派给专员。",
  instructions: "",
  skills: "all",
  source: Object.freeze({ type: "builtin" }),
  createdAt: 0,
  updatedAt: 0,
});

/** The fields that an update can remove, by setting them to undefined. */
const OPTIONAL_FIELDS: readonly string[] = ["enabled", "connections", "mcpServers", "defaultModelId"];

export function isBuiltinAgentPersona(id: string | undefined): boolean {
  return id === BUILTIN_VELMORA_AGENT_ID;
}

/** The main agent comes first, then the specialists in the order in which they were created. */
export function listAgentPersonas(): AgentPersona[] {
  return [BUILTIN_VELMORA_AGENT, ...readEntries(readJsonFileSafe).filter(isUsable)];
}

export function getAgentPersona(id: string | undefined): AgentPersona | undefined {
  return id ? listAgentPersonas().find((persona) => persona.id === id) : undefined;
}

/** Fails with a text for the agent that has given the id. */
export function requireSpecialist(id: string): AgentPersona {
  const persona = getAgentPersona(id);
  if (!persona) throw new Error(`找不到专员: ${id}。先调用 list_specialists 查看可用专员的 id`);
  return persona;
}

export function createAgentPersona(input: CreateAgentPersonaInput & { source?: AgentPersona["source"] }): AgentPersona {
  const { avatar, description, instructions, enabled = true, connections, mcpServers, defaultModelId, source } = input;
  const now = Date.now();
  const persona: AgentPersona = {
    enabled,
    id: randomUUID(),
    name: normalizeName(input.name),
    avatar,
    description,
    instructions,
    skills: distinct(input.skills),
    ...(connections && { connections: distinct(connections) }),
    ...(mcpServers && Object.keys(mcpServers).length > 0 && { mcpServers }),
    ...(defaultModelId && { defaultModelId }),
    source: source && source.type !== "builtin" ? source : { type: "custom" },
    createdAt: now,
    updatedAt: now,
  };
  writeEntries([...readEntries(readJsonFileForUpdate), persona]);
  return persona;
}

/** Adds records from a backup without changes. Known ids are skipped. Returns how many were added. */
export function appendAgentPersonas(records: readonly unknown[]): number {
  const entries = readEntries(readJsonFileForUpdate);
  const known = new Set([undefined, BUILTIN_VELMORA_AGENT_ID, ...entries.map(idOf)]);
  const added = records.filter((record) => !known.has(idOf(record)) && known.add(idOf(record)));
  if (added.length > 0) writeEntries([...entries, ...added]);
  return added.length;
}

/** Optional fields with the value undefined are removed. */
export function updateAgentPersona(
  id: string,
  updates: Partial<CreateAgentPersonaInput>,
  source?: AgentPersona["source"],
): AgentPersona {
  if (isBuiltinAgentPersona(id)) throw new Error("内置的Velmora Agent 不能修改");
  const entries = readEntries(readJsonFileForUpdate);
  const stored = entries.filter(isUsable).find((persona) => persona.id === id);
  if (!stored) throw new Error(`找不到智能体: ${id}`);

  const fields: Record<string, unknown> = { ...stored };
  for (const [field, value] of Object.entries(updates)) {
    if (value !== undefined) fields[field] = value;
    else if (OPTIONAL_FIELDS.includes(field)) delete fields[field];
  }
  const changed = fields as AgentPersona;
  const persona: AgentPersona = {
    ...changed,
    id,
    name: updates.name === undefined ? stored.name : normalizeName(updates.name),
    skills: changed.skills === "all" ? "all" : distinct(changed.skills),
    source: source ?? stored.source,
    createdAt: stored.createdAt,
    updatedAt: Date.now(),
  };
  writeEntries(entries.map((entry) => (entry === stored ? persona : entry)));
  return persona;
}

/** Sessions of the specialist keep their copy of it. */
export function deleteAgentPersona(id: string): void {
  if (isBuiltinAgentPersona(id)) throw new Error("内置的Velmora Agent 不能删除");
  const entries = readEntries(readJsonFileForUpdate);
  const others = entries.filter((entry) => idOf(entry) !== id);
  if (others.length < entries.length) writeEntries(others);
}

function normalizeName(name: string): string {
  if (!name.trim()) throw new Error("智能体名字不能为空");
  return name.trim();
}

const distinct = (texts: readonly string[]) => [...new Set(texts)];
const idOf = (entry: unknown) => (isRecord(entry) ? entry.id : undefined);

/** All stored entries, including invalid ones, so that a write doesn't lose them. */
function readEntries(read: typeof readJsonFileSafe): unknown[] {
  const accepts = (value: unknown) => isRecord(value) && Array.isArray(value.agents);
  const entries = read<{ agents: unknown[] }>(getAgentPersonasPath(), { mode: PRIVATE, accepts })?.agents ?? [];
  return entries.filter((entry) => idOf(entry) !== BUILTIN_VELMORA_AGENT_ID);
}

function writeEntries(agents: readonly unknown[]): void {
  writeJsonFileAtomic(getAgentPersonasPath(), { version: STORE_VERSION, agents }, { mode: PRIVATE });
}

/** The entries that were already reported, since the file is read many times a minute. */
const reported = new Set<string>();

function isUsable(entry: unknown): entry is AgentPersona {
  const { data, error } = agentPersonaSchema.safeParse(entry);
  if (data?.id) return true;
  // Only the field's name, since its value may be secret.
  const fault = `${idOf(entry) || "（没有 id）"}, 字段 ${String(error?.issues[0]?.path[0] ?? "id")}`;
  if (!reported.has(fault)) console.warn(`[专员] 记录无法读取，已跳过: ${fault}`);
  reported.add(fault);
  return false;
}
