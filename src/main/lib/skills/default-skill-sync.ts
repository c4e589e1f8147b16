// Updates the program's own skills in the library. Skills that the person has changed aren't updated.
import { join } from "node:path";
import type { LibrarySkillEntry } from "@velmora/shared/types/skill.ts";
import { compareVersions } from "@velmora/shared/utils/compare-versions.ts";
import { parseSkillVersion } from "../storage/default-skills.ts";
import { rmSyncWithRetry } from "../storage/fs-retry.ts";
import { getBundledCuratedSkillsDir } from "../storage/installation-paths.ts";
import { readJsonFileForUpdate } from "../storage/safe-file.ts";
import { listAgentWorkspaces } from "../workspaces/workspace-index.ts";
import { workspacePath } from "../workspaces/workspace-paths.ts";
import { defaultTemplateDir, listDefaultSkillSlugs } from "./library-migration.ts";
import {
  getLibrarySkillDir,
  installLibrarySkill,
  readSkillLibraryIndex,
  removeLibrarySkill,
  saveEntry,
} from "./library-store.ts";
import { hashSkillDir, hasSkillEntry, listSkillDirNames } from "./skill-folders.ts";

export interface DefaultSkillSync {
  upgraded: string[];
  added: string[];
  /** Skills for which there is a newer version, but which the person has changed. */
  keptModified: string[];
}

/** Deletes a skill for the person. The entry of a default skill stays, so that the next start doesn't add it again. */
export function deleteLibrarySkill(slug: string): void {
  if (!listDefaultSkillSlugs().includes(slug)) {
    removeLibrarySkill(slug);
    return;
  }
  const known = readSkillLibraryIndex(readJsonFileForUpdate).skills.some((entry) => entry.slug === slug);
  const now = Date.now();
  if (!known) saveEntry({ slug, enabled: true, origin: "default", addedAt: now, updatedAt: now });
  rmSyncWithRetry(getLibrarySkillDir(slug), { recursive: true, force: true });
}

/** If a skill fails, that is logged, and the others are still updated. */
export function syncDefaultSkillsIntoLibrary(): DefaultSkillSync {
  const result: DefaultSkillSync = { upgraded: [], added: [], keptModified: [] };
  const entries = new Map(readSkillLibraryIndex().skills.map((entry) => [entry.slug, entry]));
  const describe = (origin: ShippedSkill["origin"], templates: string, slug: string): ShippedSkill => ({
    slug,
    origin,
    template: join(templates, slug),
    folder: getLibrarySkillDir(slug),
    entry: entries.get(slug),
  });
  // The skills of the market are only updated where the person has installed them.
  const fromMarket = [...entries.values()]
    .filter(({ origin }) => origin === "market")
    .map(({ slug }) => describe("market", getBundledCuratedSkillsDir(), slug))
    .filter(({ template, folder }) => hasSkillEntry(template) && hasSkillEntry(folder));
  const defaults = listDefaultSkillSlugs().map((slug) => describe("default", defaultTemplateDir(), slug));
  for (const skill of [...defaults, ...fromMarket]) {
    const { slug } = skill;
    try {
      const outcome = hasSkillEntry(skill.folder) ? renew(skill) : add(skill);
      if (outcome) result[outcome].push(slug);
    } catch (error) {
      console.error(`[能力库] 同步内置技能失败: ${slug}`, error);
    }
  }
  return result;
}

interface ShippedSkill {
  slug: string;
  origin: "default" | "market";
  /** The folder of the version that comes with the program. */
  template: string;
  /** The folder in the library. */
  folder: string;
  entry: LibrarySkillEntry | undefined;
}

type Outcome = keyof DefaultSkillSync | undefined;

function add({ slug, template, entry }: ShippedSkill): Outcome {
  // There is an entry without a folder, so somebody has removed the skill.
  if (entry || isInWorkspace(slug)) return undefined;
  installLibrarySkill({ sourceDir: template, slug, origin: "default", contentHash: hashSkillDir(template) });
  return "added";
}

function isInWorkspace(skill: string): boolean {
  return listAgentWorkspaces().some(({ slug }) =>
    ["skills", "skills-inactive"].some((folder) => listSkillDirNames(workspacePath(slug, folder)).includes(skill)),
  );
}

function renew({ slug, origin, template, folder, entry }: ShippedSkill): Outcome {
  if (entry && entry.origin !== origin) return undefined;
  const version = parseSkillVersion(folder);
  // The program may have crashed after copying the folder and before writing the index. Without this, the skill would
  // count as changed by the person.
  if (entry?.version !== version && hashSkillDir(folder) === hashSkillDir(template)) {
    const { edited: _, ...kept } = entry ?? { enabled: true, addedAt: Date.now() };
    const contentHash = hashSkillDir(template);
    saveEntry({ ...kept, slug, origin, version, contentHash, updatedAt: Date.now() });
    return entry && "upgraded";
  }
  if (!entry || compareVersions(parseSkillVersion(template), version) <= 0) return undefined;
  if (entry.contentHash && hashSkillDir(folder) !== entry.contentHash) return "keptModified";
  const contentHash = hashSkillDir(template);
  installLibrarySkill({ sourceDir: template, slug, origin, contentHash, overwrite: true });
  return "upgraded";
}
