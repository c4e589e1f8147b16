// The skills of a workspace. Active ones are in "skills", and those that are switched off in "skills-inactive". The
// folders are read each time, so that changes by agents and people show at once.
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { findDefaultSkill } from "@velmora/shared/config/default-skills.ts";
import type { SkillImportSource, SkillMeta } from "@velmora/shared/types/skill.ts";
import { parseSkillFrontmatter } from "@velmora/shared/utils/capabilities/skill-front-matter.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { parseSkillVersion } from "../storage/default-skills.ts";
import { isFolderName, requireFolderName } from "../storage/folder-name.ts";
import { renameWithRetry, rmSyncWithRetry } from "../storage/fs-retry.ts";
import { workspacePath } from "../workspaces/workspace-paths.ts";
import { isSkillLibraryMigrated } from "./library-state.ts";
import { hashSkillDir, listSkillFiles, listSkillSlugs } from "./skill-folders.ts";
import { isNewerVersion } from "./skill-version.ts";

/** A file in the folder of an imported skill. */
const IMPORT_RECORD = ".source.json";

const skillsDir = (workspaceSlug: string, enabled: boolean) =>
  workspacePath(workspaceSlug, enabled ? "skills" : "skills-inactive");

/** Doesn't create the folder if the workspace was deleted. */
export function ensureSkillsFolder(workspaceSlug: string): string {
  const folder = skillsDir(workspaceSlug, true);
  if (existsSync(workspacePath(workspaceSlug))) mkdirSync(folder, { recursive: true });
  return folder;
}

/** Active skills come first. */
export function getAllWorkspaceSkills(workspaceSlug: string): SkillMeta[] {
  return [true, false].flatMap((enabled) => listSkills(workspaceSlug, enabled));
}

/** Only until the library is used do workspaces have copies of the skills that come with the program. */
function listSkills(workspaceSlug: string, enabled: boolean): SkillMeta[] {
  const skills = scanSkillsInDir(skillsDir(workspaceSlug, enabled), enabled);
  if (isSkillLibraryMigrated()) return skills;
  return skills.map((skill) => (findDefaultSkill(skill.slug) ? { ...skill, isBuiltin: true } : skill));
}

/** Skills that can't be read are left out. */
export function scanSkillsInDir(folder: string, enabled: boolean): SkillMeta[] {
  return listSkillSlugs(folder).flatMap((slug) => {
    try {
      return [readSkill(join(folder, slug), slug, enabled)];
    } catch (error) {
      console.error(`[Agent 工作区] 解析 Skill 失败: ${slug}`, error);
      return [];
    }
  });
}

function readSkill(folder: string, slug: string, enabled: boolean): SkillMeta {
  const meta = parseSkillFrontmatter(readFileSync(join(folder, "SKILL.md"), "utf8"), slug, enabled);
  const importSource = readSkillImportSource(folder);
  if (!importSource) return meta;
  const source = resolveSkillDir(importSource.sourceWorkspaceSlug, slug);
  if (!source) return { ...meta, importSource };
  return { ...meta, importSource, hasUpdate: isNewerVersion(parseSkillVersion(source), importSource.sourceVersion) };
}

/** Undefined if the skill wasn't imported, or if the file doesn't contain its source. */
export function readSkillImportSource(skillDir: string): SkillImportSource | undefined {
  try {
    const record: unknown = JSON.parse(readFileSync(join(skillDir, IMPORT_RECORD), "utf8"));
    if (!isRecord(record) || !isFolderName(record.sourceWorkspaceSlug)) return undefined;
    return typeof record.sourceVersion === "string" ? (record as unknown as SkillImportSource) : undefined;
  } catch {
    return undefined;
  }
}

/** Must be called directly after copying. */
export function writeSkillImportSource(skillDir: string, source: SkillImportSource): void {
  const record: SkillImportSource = { ...source, contentHash: hashSkillDir(skillDir) };
  writeFileSync(join(skillDir, IMPORT_RECORD), JSON.stringify(record, null, 2), "utf8");
}

export function isEditedSinceImport(skillDir: string): boolean {
  const hash = readSkillImportSource(skillDir)?.contentHash;
  if (hash) return hashSkillDir(skillDir) !== hash;
  const changedAt = (name: string) => statSync(join(skillDir, name)).mtimeMs;
  return listSkillFiles(skillDir).some((name) => changedAt(name) > changedAt(IMPORT_RECORD));
}

/** The folder of an active or inactive skill. Doesn't create any folder. */
export function resolveSkillDir(workspaceSlug: string, skillSlug: string): string | undefined {
  return [true, false]
    .map((enabled) => join(skillsDir(workspaceSlug, enabled), requireFolderName(skillSlug)))
    .find((folder) => statSync(folder, { throwIfNoEntry: false }));
}

export function toggleWorkspaceSkill(workspaceSlug: string, skillSlug: string, enabled: boolean): void {
  const from = join(skillsDir(workspaceSlug, !enabled), requireFolderName(skillSlug));
  const to = join(skillsDir(workspaceSlug, enabled), skillSlug);
  if (!existsSync(from)) throw new Error(`Skill 不存在: ${skillSlug}`);
  if (existsSync(to)) throw new Error(`目标目录已存在同名 Skill: ${skillSlug}`);
  mkdirSync(skillsDir(workspaceSlug, enabled), { recursive: true });
  renameWithRetry(from, to);
  console.log(`[Agent 工作区] Skill ${enabled ? "启用" : "禁用"}: ${workspaceSlug}/${skillSlug}`);
}

export function deleteWorkspaceSkill(workspaceSlug: string, skillSlug: string): void {
  const folder = resolveSkillDir(workspaceSlug, skillSlug);
  if (!folder) throw new Error(`Skill 不存在: ${skillSlug}`);
  rmSyncWithRetry(folder, { recursive: true, force: true });
  console.log(`[Agent 工作区] 已删除 Skill: ${workspaceSlug}/${skillSlug}`);
}
