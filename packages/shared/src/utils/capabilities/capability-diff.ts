// What changed between two views of a workspace's capabilities, so that a page can tell the person.
import type { WorkspaceCapabilities } from "../../types/workspace.ts";

type Change = "added" | "removed" | "enabled" | "disabled";

export interface CapabilityChange {
  type: `${"mcp" | "skill"}_${Change}`;
  name: string;
}

type CapabilityView = {
  mcpServers: Pick<WorkspaceCapabilities["mcpServers"][number], "name" | "enabled">[];
  skills: Pick<WorkspaceCapabilities["skills"][number], "slug" | "name" | "enabled">[];
};

export function diffCapabilities(before: CapabilityView, after: CapabilityView): CapabilityChange[] {
  const servers = compare(before.mcpServers, after.mcpServers, (server) => server.name);
  const skills = compare(before.skills, after.skills, (skill) => skill.slug);
  return [
    ...servers.map(([change, name]) => ({ type: `mcp_${change}` as const, name })),
    ...skills.map(([change, name]) => ({ type: `skill_${change}` as const, name })),
  ];
}

function compare<Item extends { name: string; enabled: boolean }>(
  before: readonly Item[],
  after: readonly Item[],
  keyOf: (item: Item) => string,
): [Change, string][] {
  const old = new Map(before.map((item) => [keyOf(item), item]));
  const current = new Map(after.map((item) => [keyOf(item), item]));
  const changes: [Change, string][] = [];
  for (const [key, item] of current) {
    const previous = old.get(key);
    if (!previous) changes.push(["added", item.name]);
    else if (previous.enabled !== item.enabled) changes.push([item.enabled ? "enabled" : "disabled", item.name]);
  }
  for (const [key, item] of old) if (!current.has(key)) changes.push(["removed", item.name]);
  return changes;
}
