// Copies the program's default skills to workspaces, unless the skill library is used. Skills that a workspace already
// has aren't changed.
import { existsSync, mkdirSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { getDefaultSkillsDir } from "../storage/config-paths.ts";
import {
  defaultSkillCopyFilter,
  isRetiredDefaultSkill,
  RETIRED_DEFAULT_SKILL_SLUGS,
} from "../storage/default-skills.ts";
import { rmSyncWithRetry } from "../storage/fs-retry.ts";
import { migrateRenamedDefaultSkills } from "../storage/legacy-data-names.ts";
import { withPauses } from "../storage/with-pauses.ts";
import { ensurePluginManifest } from "../workspaces/plugin-manifest.ts";
import { listAgentWorkspaces } from "../workspaces/workspace-index.ts";
import { workspacePath } from "../workspaces/workspace-paths.ts";
import { isSkillLibraryMigrated } from "./library-state.ts";
import { getLibraryOwnedSkillSlugs } from "./library-store.ts";
import { copySkillFolder, replaceSkillFolder, restoreReplacedSkills } from "./skill-replacement.ts";

/** In the order of the folder. Empty if that can't be read. */
export function getDefaultSkillSlugs(): string[] {
  try {
    return listFolders(getDefaultSkillsDir());
  } catch {
    return [];
  }
}

/**
 * For a new workspace: copies all default skills that aren't in the library. Failures are logged, or thrown with
 * `throwOnError`.
 */
export function copyDefaultSkills(workspaceSlug: string, { throwOnError = false } = {}): void {
  const fail = (what: string, error: unknown) => {
    console.error(`[Agent 工作区] 复制默认 Skill 失败: ${what}`, error);
    if (throwOnError) throw error;
  };
  let slugs: string[];
  try {
    mkdirSync(workspacePath(workspaceSlug, "skills"), { recursive: true });
    slugs = listFolders(getDefaultSkillsDir());
  } catch (error) {
    fail(workspaceSlug, error);
    return;
  }
  if (slugs.length === 0) {
    console.log(`[Agent 工作区] 默认 Skills 模板为空，工作区 Skills 未初始化: ${workspaceSlug}`);
    return;
  }
  const inLibrary = getLibraryOwnedSkillSlugs();
  for (const slug of slugs.filter((candidate) => !isRetiredDefaultSkill(candidate) && !inLibrary.has(candidate))) {
    try {
      copyDefaultSkill(slug, workspaceSlug);
    } catch (error) {
      fail(`${workspaceSlug}/${slug}`, error);
    }
  }
  console.log(`[Agent 工作区] 已复制默认 Skills: ${workspaceSlug}`);
}

/** Called at start: adds default skills that are new since the last version to all workspaces. */
export async function upgradeDefaultSkillsInWorkspaces(): Promise<void> {
  let defaults: string[];
  try {
    defaults = listFolders(getDefaultSkillsDir()).filter((slug) => !isRetiredDefaultSkill(slug));
  } catch (error) {
    console.error("[Agent 工作区] 读取默认 Skills 失败:", error);
    return;
  }
  const wanted = isSkillLibraryMigrated() ? [] : defaults;
  for await (const { slug: workspaceSlug } of withPauses(listAgentWorkspaces())) {
    try {
      ensurePluginManifest(workspaceSlug);
    } catch (error) {
      console.error(`[Agent 工作区] 更新 plugin manifest 失败: ${workspaceSlug}`, error);
    }
    for (const slug of wanted.filter((candidate) => !hasSkill(workspaceSlug, candidate))) {
      try {
        copyDefaultSkill(slug, workspaceSlug);
        console.log(`[Agent 工作区] 已注入新默认 Skill: ${workspaceSlug}/${slug} → active`);
      } catch (error) {
        console.error(`[Agent 工作区] 注入默认 Skill 失败: ${workspaceSlug}/${slug}`, error);
      }
    }
  }
}

/**
 * Called at start, before anything else looks at the skills of workspaces: removes what a crash has left, and removes or
 * renames default skills of earlier versions.
 */
export async function tidySkillsInWorkspaces(): Promise<void> {
  for await (const { slug } of withPauses(listAgentWorkspaces())) tidyWorkspaceSkills(slug);
}

function tidyWorkspaceSkills(workspaceSlug: string): void {
  for (const [folder, state] of [
    ["skills", "active"],
    ["skills-inactive", "inactive"],
  ] as const) {
    const skillsDir = workspacePath(workspaceSlug, folder);
    restoreReplacedSkills(skillsDir);
    migrateRenamedDefaultSkills(skillsDir);
    for (const slug of RETIRED_DEFAULT_SKILL_SLUGS.filter((retired) => existsSync(join(skillsDir, retired)))) {
      try {
        rmSyncWithRetry(join(skillsDir, slug), { recursive: true, force: true });
        console.log(`[Agent 工作区] 已移除退役默认 Skill: ${workspaceSlug}/${slug} (${state})`);
      } catch (error) {
        console.error(`[Agent 工作区] 移除退役默认 Skill 失败: ${workspaceSlug}/${slug}`, error);
      }
    }
  }
}

function copyDefaultSkill(slug: string, workspaceSlug: string): void {
  const source = join(getDefaultSkillsDir(), slug);
  if (!defaultSkillCopyFilter(source)) return;
  const skillsDir = workspacePath(workspaceSlug, "skills");
  mkdirSync(skillsDir, { recursive: true });
  replaceSkillFolder(join(skillsDir, slug), (newDir) => copySkillFolder(source, newDir, defaultSkillCopyFilter));
}

function hasSkill(workspaceSlug: string, slug: string): boolean {
  return ["skills", "skills-inactive"].some((folder) => existsSync(workspacePath(workspaceSlug, folder, slug)));
}

function listFolders(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isDirectory())
    .map(({ name }) => name);
}
