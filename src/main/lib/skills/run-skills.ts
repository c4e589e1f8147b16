// Finds the folders of the skills that a run may use.
import { readFileSync } from "node:fs";
import { basename, join } from "node:path";
import { BUILTIN_VELMORA_AGENT_ID, type SkillSelection } from "@velmora/shared/types/specialist.ts";
import { parseSkillFrontmatter } from "@velmora/shared/utils/capabilities/skill-front-matter.ts";
import { workspacePath } from "../workspaces/workspace-paths.ts";
import { getWorkspaceDisabledLibrarySkills } from "./library-choice.ts";
import { isSkillLibraryMigrated } from "./library-state.ts";
import { resolveLibrarySkillDirs } from "./library-store.ts";
import { hasSkillEntry, listSkillSlugs } from "./skill-folders.ts";

/**
 * The main agent uses the active skills of the workspace and those of the library, except for those that the workspace
 * has switched off. A specialist uses only the library skills that were chosen for it.
 */
export function resolveAgentSkillPaths(
  workspaceSlug: string,
  specialist?: { id: string; skills: SkillSelection },
): string[] {
  if (specialist && specialist.id !== BUILTIN_VELMORA_AGENT_ID) return librarySkills(specialist.skills);
  const folders = [workspacePath(workspaceSlug, "skills"), workspacePath(workspaceSlug, "skills-inactive")];
  // A skill of the workspace replaces the library's one with the same name, even if it is switched off.
  const excluded = new Set([...getWorkspaceDisabledLibrarySkills(workspaceSlug), ...folders.flatMap(listSkillSlugs)]);
  return [folders[0]!, ...librarySkills("all", excluded)];
}

function librarySkills(selection: SkillSelection, excluded?: ReadonlySet<string>): string[] {
  try {
    return isSkillLibraryMigrated() ? resolveLibrarySkillDirs(selection, excluded) : [];
  } catch (error) {
    console.warn("[技能库] 解析技能目录失败，本次只加载工作区技能:", error);
    return [];
  }
}

/** The skill's name. Undefined if the run can't use it. */
export function findRunSkillName(slug: string, ...run: Parameters<typeof resolveAgentSkillPaths>): string | undefined {
  const folder = resolveAgentSkillPaths(...run)
    .map((path) => (basename(path) === slug ? path : join(path, slug)))
    .find(hasSkillEntry);
  return folder && parseSkillFrontmatter(readFileSync(join(folder, "SKILL.md"), "utf8"), slug, true).name;
}
