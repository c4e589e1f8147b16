// Which skills and MCP servers of which workspaces go into a share package.
import type { BackupExportOptions, ShareExportPreview } from "@velmora/shared/types/migration.ts";

export type ShareComponent = "skills" | "mcp";
export type SharedWorkspace = ShareExportPreview["workspaces"][number];

/** Of one workspace: the slugs of its ticked skills, and the names of its ticked servers. */
export type Ticks = Record<ShareComponent, string[]>;

/** By the workspace's id. A workspace without an entry has everything ticked. */
export type ShareSelection = Record<string, Ticks>;

export function allTicks({ skills, mcpServers }: SharedWorkspace): Ticks {
  return { skills: skills.map(({ slug }) => slug), mcp: mcpServers.map(({ name }) => name) };
}

export const ticksOf = (entry: SharedWorkspace, selection: ShareSelection): Ticks =>
  selection[entry.workspace.id] ?? allTicks(entry);

/** Never send an empty list: to the core it means every workspace. */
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
