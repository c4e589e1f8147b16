// Small rules about single tools: what a call must carry, and which calls need a person.
import type { PermissionDecision } from "@velmora/shared/types/agent-runtime.ts";
import type { AgentRunTrigger } from "@velmora/shared/types/agent-session.ts";

export const SPECIALIST_MANAGEMENT_WRITE_TOOLS: readonly string[] = [
  "mcp__collaboration__create_specialist",
  "mcp__collaboration__update_specialist",
  "mcp__collaboration__delete_specialist",
];

export const SKILL_LIBRARY_WRITE_TOOLS: readonly string[] = [
  "mcp__collaboration__create_library_skill",
  "mcp__collaboration__update_library_skill",
  "mcp__collaboration__set_library_skill_enabled",
];

/** Creating or changing a specialist or a skill loses nothing. */
export function isDangerous(toolName: string): boolean {
  const isWrite = [...SPECIALIST_MANAGEMENT_WRITE_TOOLS, ...SKILL_LIBRARY_WRITE_TOOLS].includes(toolName);
  return !isWrite || toolName === "mcp__collaboration__delete_specialist";
}

/** How tools of an MCP server named "planning" are treated that delete something. */
const PLANNING_DELETION_TOOLS: ReadonlyMap<string, "allow" | "ask"> = new Map([
  ["mcp__planning__delete_todo", "allow"],
  ["mcp__planning__delete_calendar_event", "allow"],
  ["mcp__planning__delete_group", "ask"],
  ["mcp__planning__delete_tag", "ask"],
  ["mcp__planning__delete_reminder", "ask"],
]);

/** Undefined for all other tools. The permission mode makes no difference. */
export function planningDeletionPolicy(
  toolName: string,
  triggeredBy: AgentRunTrigger | undefined,
): "allow" | "ask" | "unattended" | undefined {
  const policy = PLANNING_DELETION_TOOLS.get(toolName);
  return policy && isUnattended(triggeredBy) ? "unattended" : policy;
}

/** Whether nobody is there to answer, as in a scheduled or delegated run. */
export function isUnattended(triggeredBy: AgentRunTrigger | undefined): boolean {
  return triggeredBy === "automation" || triggeredBy === "delegation";
}

/**
 * In the order in which the refusal names them. The new text of "write" and "edit" may be empty, so it isn't listed.
 */
const TOOL_REQUIRED_PARAMS: ReadonlyMap<string, readonly string[]> = new Map([
  ["Read", ["file_path"]],
  ["Write", ["file_path"]],
  ["Edit", ["file_path"]],
  ["MultiEdit", ["file_path"]],
  ["Bash", ["command"]],
  ["PowerShell", ["command"]],
  ["Grep", ["pattern"]],
  ["Glob", ["pattern"]],
  ["AskUserQuestion", ["questions"]],
]);

/** The refusal that tells the model which parameter is missing. Null if there are all. */
export function validateToolInput(toolName: string, input: Record<string, unknown>): PermissionDecision | null {
  const missing = (TOOL_REQUIRED_PARAMS.get(toolName) ?? [])
    .filter((name) => input[name] === undefined || input[name] === null || input[name] === "")
    .map((name) => `"${name}"`);
  if (missing.length === 0) return null;
  const what = missing.length === 1 ? `parameter ${missing[0]}` : `parameters: ${missing.join(", ")}`;
  const message = `Tool "${toolName}" is missing required ${what}. Please retry with all required parameters filled in.`;
  return { behavior: "deny", message };
}
