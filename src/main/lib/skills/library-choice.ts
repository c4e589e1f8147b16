// Finds the skills of the library that a workspace uses: all that are switched on, except for those that the workspace
// has switched off, and those with the name of one of its own skills.
import { existsSync } from "node:fs";
import type { LibrarySkillMeta, SkillMeta, UsableLibrarySkill } from "@velmora/shared/types/skill.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { getSkillLibrarySkillsDir } from "../storage/config-paths.ts";
import { readJsonFileForUpdate, readJsonFileSafe, writeJsonFileAtomic } from "../storage/safe-file.ts";
import { workspacePath } from "../workspaces/workspace-paths.ts";
import { isSkillLibraryMigrated } from "./library-state.ts";
import { listLibrarySkills } from "./library-store.ts";
import { getAllWorkspaceSkills, scanSkillsInDir } from "./workspace-skills.ts";

export function getWorkspaceDisabledLibrarySkills(workspaceSlug: string): Set<string> {
  return readDisabled(workspaceSlug, readJsonFileSafe);
}

export function setWorkspaceLibrarySkillEnabled(workspaceSlug: string, skillSlug: string, enabled: boolean): void {
  if (!existsSync(workspacePath(workspaceSlug))) throw new Error(`项目不存在: ${workspaceSlug}`);
  const disabled = readDisabled(workspaceSlug, readJsonFileForUpdate);
  if (enabled) disabled.delete(skillSlug);
  else disabled.add(skillSlug);
  writeJsonFileAtomic(choicePath(workspaceSlug), { version: 1, disabled: [...disabled].sort() });
  console.log(
    `[Agent 工作区] 技能库技能 ${enabled ? "在本工作区开启" : "在本工作区关闭"}: ${workspaceSlug}/${skillSlug}`,
  );
}

const choicePath = (workspaceSlug: string) => workspacePath(workspaceSlug, "library-skills.json");

function readDisabled(workspaceSlug: string, read: typeof readJsonFileSafe): Set<string> {
  const stored = read<{ disabled?: unknown }>(choicePath(workspaceSlug), { accepts: isRecord });
  const disabled = Array.isArray(stored?.disabled) ? stored.disabled : [];
  return new Set(disabled.filter((slug) => typeof slug === "string"));
}

/** All skills of the library. */
export function listLibrarySkillMetas(): LibrarySkillMeta[] {
  return scanLibrary().map(([meta, { enabled, origin, edited }]) => ({
    ...meta,
    enabled,
    origin,
    ...(edited && { edited }),
  }));
}

/** `ownSlugs` are the workspace's own skills, and `disabled` those of the library that it has switched off. */
export function listUsableLibrarySkills(
  ownSlugs: ReadonlySet<string>,
  disabled: ReadonlySet<string>,
): UsableLibrarySkill[] {
  if (!isSkillLibraryMigrated()) return [];
  return scanLibrary()
    .filter(([{ slug }]) => !ownSlugs.has(slug))
    .map(([meta, entry]) => ({
      ...meta,
      enabled: entry.enabled && !disabled.has(meta.slug),
      libraryEnabled: entry.enabled,
      ...(entry.edited && { edited: true }),
    }));
}

/** The workspace's own skills, and those that it gets from the library. */
export function listSkillsOf(workspaceSlug: string): { own: SkillMeta[]; library: UsableLibrarySkill[] } {
  const own = getAllWorkspaceSkills(workspaceSlug);
  const ownSlugs = new Set(own.map(({ slug }) => slug));
  return { own, library: listUsableLibrarySkills(ownSlugs, getWorkspaceDisabledLibrarySkills(workspaceSlug)) };
}

function scanLibrary() {
  const entries = new Map(listLibrarySkills().map((entry) => [entry.slug, entry]));
  return scanSkillsInDir(getSkillLibrarySkillsDir(), true).flatMap((meta: SkillMeta) => {
    const entry = entries.get(meta.slug);
    if (!entry) return [];
    return [[entry.origin === "default" ? { ...meta, isBuiltin: true as const } : meta, entry] as const];
  });
}
