// The selection of skills and MCP servers for a shared package.
import type { BackupExportOptions, ShareExportPreview } from "@velmora/shared/types/migration.ts";

export type ShareComponent = "skills" | "mcp";
export type SharedWorkspace = ShareExportPreview["workspaces"][number];

/** The selected slugs of skills and names of MCP servers in one workspace. */
export type Ticks = Record<ShareComponent, string[]>;

/** The selections by workspace id. If a workspace is missing, everything in it is selected. */
export type ShareSelection = Record<string, Ticks>;

export function allTicks({ skills, mcpServers }: SharedWorkspace): Ticks {
  return { skills: skills.map(({ slug }) => slug), mcp: mcpServers.map(({ name }) => name) };
}

export const ticksOf = (entry: SharedWorkspace, selection: ShareSelection): Ticks =>
  selection[entry.workspace.id] ?? allTicks(entry);

/** An empty list must never be sent, because the core interprets it as all workspaces. */
export function buildWorkspaceSelections(
  entries: readonly SharedWorkspace[],
  selection: ShareSelection,
  components: readonly ShareComponent[],
): NonNullable<BackupExportOptions["workspaceSelections"]> {
  return entries.flatMap((entry) => {
    const ticks = ticksOf(entry, selection);
    if (!components.some((component) => ticks[component].length > 0)) return [];
    return {
      workspaceId: entry.workspace.id,
      ...(components.includes("skills") && { skillSlugs: ticks.skills }),
      ...(components.includes("mcp") && { mcpServerNames: ticks.mcp }),
    };
  });
}
