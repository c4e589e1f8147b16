// Copies the skills that come with the program to the data root, once. From then on they belong to the person and are
// never replaced.
import { cpSync, existsSync, readdirSync, readFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { splitSkillFile } from "@velmora/shared/utils/capabilities/skill-front-matter.ts";
import { getDefaultSkillsDir } from "./config-paths.ts";
import { renameWithRetry, rmSyncWithRetry } from "./fs-retry.ts";
import { getBundledDefaultSkillsDir } from "./installation-paths.ts";
import { migrateRenamedDefaultSkills } from "./legacy-data-names.ts";

export const RETIRED_DEFAULT_SKILL_SLUGS: readonly string[] = ["brainstorming"];

/** Files and folders that aren't copied. */
export const DEFAULT_SKILL_COPY_BLOCKLIST: readonly string[] = [
  ".git",
  ".DS_Store",
  "node_modules",
  "dist",
  ".next",
  ".cache",
  ".turbo",
  "__pycache__",
];

const NO_VERSION = "0.0.0";

export function seedDefaultSkills(): void {
  const bundled = getBundledDefaultSkillsDir();
  const own = getDefaultSkillsDir();
  removeRetiredDefaultSkills(own);
  if (!existsSync(bundled)) {
    console.log("[配置] 未找到内置 default-skills 目录，跳过");
    return;
  }
  try {
    const copied = readdirSync(bundled, { withFileTypes: true })
      .filter((entry) => entry.isDirectory() && !isRetiredDefaultSkill(entry.name))
      .map(({ name }) => name)
      .filter((slug) => copyMissing(slug, bundled, own));
    if (copied.length > 0) console.log(`[配置] 已同步默认 Skill: ${copied.join(", ")}`);
  } catch (error) {
    console.warn("[配置] 同步默认 Skills 失败:", error);
  }
}

/** Returns whether the skill was copied. */
function copyMissing(slug: string, bundled: string, own: string): boolean {
  const source = join(bundled, slug);
  if (existsSync(join(own, slug)) || !defaultSkillCopyFilter(source)) return false;
  // Copied under another name first. Otherwise, an incomplete copy would count as the skill at every later start.
  const unfinished = join(dirname(own), `default-skills.copying-${slug}`);
  try {
    rmSyncWithRetry(unfinished, { recursive: true, force: true });
    cpSync(source, unfinished, { recursive: true, filter: defaultSkillCopyFilter });
    renameWithRetry(unfinished, join(own, slug));
    return true;
  } catch (error) {
    console.warn(`[配置] 同步默认 Skill 失败 (${slug})，跳过:`, error);
    return false;
  }
}

export function defaultSkillCopyFilter(src: string): boolean {
  return !DEFAULT_SKILL_COPY_BLOCKLIST.includes(basename(src));
}

export function isRetiredDefaultSkill(slug: string): boolean {
  return RETIRED_DEFAULT_SKILL_SLUGS.includes(slug);
}

/** Also updates the former names of skills in the folder. Never throws. */
export function removeRetiredDefaultSkills(dir = getDefaultSkillsDir()): void {
  migrateRenamedDefaultSkills(dir);
  for (const slug of RETIRED_DEFAULT_SKILL_SLUGS) {
    if (!existsSync(join(dir, slug))) continue;
    try {
      rmSyncWithRetry(join(dir, slug), { recursive: true, force: true });
      console.log(`[配置] 已移除退役默认 Skill: ${slug}`);
    } catch (error) {
      console.warn(`[配置] 移除退役默认 Skill 失败 (${slug}):`, error);
    }
  }
}

/** The version in the front matter of a skill's "SKILL.md". */
export function parseSkillVersion(skillDir: string): string {
  try {
    const { frontMatter = "" } = splitSkillFile(readFileSync(join(skillDir, "SKILL.md"), "utf8"));
    for (const line of frontMatter.split("\n")) {
      const [, key, value] = /^([^:]*):(.*)$/.exec(line.trimEnd()) ?? [];
      const version = value?.trim().replace(/^["']|["']$/g, "");
      if (key?.trim() === "version" && version) return version;
    }
  } catch {
    // Without a readable file there is no version.
  }
  return NO_VERSION;
}
