// Which skills and MCP servers of which projects go into a share package.
import type { BackupExportOptions, ShareExportPreview } from "@velmora/shared/types/migration.ts";

export type ShareComponent = "skills" | "mcp";
export type ShareProject = ShareExportPreview["workspaces"][number];

/** Of one project: the slugs of its ticked skills, and the names of its ticked servers. */
export type Ticks = Record<ShareComponent, string[]>;

/** By the project's id. A project without an entry has everything ticked. */
export type ShareSelection = Record<string, Ticks>;

export function allTicks({ skills, mcpServers }: ShareProject): Ticks {
  return { skills: skills.map(({ slug }) => slug), mcp: mcpServers.map(({ name }) => name) };
}

export const ticksOf = (project: ShareProject, selection: ShareSelection): Ticks =>
  selection[project.workspace.id] ?? allTicks(project);

/** Never send an empty list: to the core it means every project. */
export function buildWorkspaceSelections(
  projects: readonly ShareProject[],
  selection: ShareSelection,
  components: readonly ShareComponent[],
): NonNullable<BackupExportOptions["workspaceSelections"]> {
  return projects.flatMap((project) => {
    const ticks = ticksOf(project, selection);
    if (!components.some((component) => ticks[component].length > 0)) return [];
    return {
      workspaceId: project.workspace.id,
      ...(components.includes("skills") && { skillSlugs: ticks.skills }),
      ...(components.includes("mcp") && { mcpServerNames: ticks.mcp }),
    };
  });
}
