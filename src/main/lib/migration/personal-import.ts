// Imports everything in a backup that doesn't belong to a workspace: the skill library, the specialists and the
// personal memory.
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { findDefaultSkill } from "@velmora/shared/config/default-skills.ts";
import type { LibrarySkillOrigin } from "@velmora/shared/types/skill.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import {
  getLibrarySkillDir,
  installLibrarySkill,
  listLibrarySkills,
  setLibrarySkillEnabled,
} from "../skills/library-store.ts";
import { hashSkillDir, hasSkillEntry } from "../skills/skill-folders.ts";
import { STAGING_PREFIX } from "../skills/skill-replacement.ts";
import { appendAgentPersonas, listAgentPersonas } from "../specialists/specialist-store.ts";
import { getSkillLibraryDir } from "../storage/config-paths.ts";
import { toPortableName } from "../storage/folder-name.ts";
import { ENTRIES, isSafeName, listOf, readJsonSafe, withoutFields } from "./archive-format.ts";
import type { BackupMemory, MigrationNeeds } from "./migration-needs.ts";
import { switchedOff } from "./packed-commands.ts";
import type { UnpackedArchive } from "./unpacked-archive.ts";
import { withStagedSkill } from "./workspace-import.ts";

const ORIGINS: readonly LibrarySkillOrigin[] = ["default", "market", "workspace", "imported"];

/**
 * Returns how many skills were new, and notes for the person. Existing ones aren't changed: if the person had changed a
 * skill that comes with the program, that version is added beside it and isn't switched on.
 */
export async function importLibrarySkills(
  { tempDir }: UnpackedArchive,
  isTrusted: boolean,
): Promise<{ skills: number; notes: string[] }> {
  const present = new Set(listLibrarySkills().map(({ slug }) => slug));
  const before = present.size;
  const notes: string[] = [];
  for (const entry of listOf(await readJsonSafe(join(tempDir, ENTRIES.library)))) {
    const { slug: packed, origin, contentHash, enabled } = isRecord(entry) ? entry : {};
    if (!isSafeName(packed)) throw new Error("备份中的技能标识无效");
    const ownSlug = toPortableName(packed);
    const source = join(tempDir, ENTRIES.librarySkill(packed));
    const isEdited = origin === "default" && present.has(ownSlug) && wasEdited(source, contentHash, ownSlug);
    const slug = isEdited ? `${ownSlug}-edited` : ownSlug;
    if (present.has(slug)) continue;
    if (isEdited)
      notes.push(
        `你改过的技能「${findDefaultSkill(ownSlug)?.name ?? ownSlug}」作为另一个技能放进了技能库，需要时再启用`,
      );
    if (!hasSkillEntry(source)) throw new Error(`不是技能目录（缺少 SKILL.md）: ${source}`);
    const staging = join(getSkillLibraryDir(), STAGING_PREFIX + randomUUID());
    await withStagedSkill(source, staging, () => {
      installLibrarySkill({
        sourceDir: staging,
        move: true,
        slug,
        origin: isEdited ? "imported" : (ORIGINS.find((known) => known === origin) ?? "imported"),
        contentHash: typeof contentHash === "string" ? contentHash : undefined,
        // True if the index contains a skill whose folder is gone.
        overwrite: !existsSync(getLibrarySkillDir(slug)),
      });
      setLibrarySkillEnabled(slug, enabled === true && !isEdited && isTrusted);
    });
    present.add(slug);
  }
  return { skills: present.size - before, notes };
}

/** Whether the packed skill differs both from what came with the program and from the library's skill. */
function wasEdited(source: string, originalHash: unknown, slug: string): boolean {
  if (typeof originalHash !== "string" || !hasSkillEntry(source)) return false;
  return ![originalHash, hashSkillDir(getLibrarySkillDir(slug))].includes(hashSkillDir(source));
}

/**
 * Returns how many specialists were new. Each machine has the built-in ones under its own ids, so unchanged ones aren't
 * added again.
 */
export function importAgents(packed: readonly unknown[], isTrusted: boolean): number {
  const contentOf = (agent: object) => withoutFields(agent, ["id", "createdAt", "updatedAt"]);
  const seeded = listAgentPersonas()
    .filter(({ source }) => source.type === "market")
    .map(contentOf);
  const isSeeded = (agent: object) => seeded.some((local) => isDeepStrictEqual(local, contentOf(agent)));
  const wanted = packed.filter(isRecord).filter((agent) => !isSeeded(agent));
  return appendAgentPersonas(isTrusted ? wanted : wanted.map(allOff));
}

function allOff(agent: Record<string, unknown>): Record<string, unknown> {
  if (!isRecord(agent.mcpServers)) return { ...agent, enabled: false };
  const servers = Object.entries(agent.mcpServers).map(([name, server]) => [
    name,
    isRecord(server) ? switchedOff(server) : server,
  ]);
  return { ...agent, enabled: false, mcpServers: Object.fromEntries(servers) };
}

/** Returns how many memories were new. Both ids and texts are compared. */
export async function importMemories(packed: readonly BackupMemory[], { memory }: MigrationNeeds): Promise<number> {
  const { entries } = await memory.refresh();
  const ids = new Set(entries.map(({ id }) => id));
  const keys = new Set(entries.map(keyOf));
  let added = 0;
  for (const entry of packed) {
    if (ids.has(entry.id) || keys.has(keyOf(entry))) continue;
    await memory.add(entry);
    ids.add(entry.id);
    keys.add(keyOf(entry));
    added += 1;
  }
  return added;
}

function keyOf({ content }: BackupMemory): string {
  return content
    .normalize("NFKC")
    .toLocaleLowerCase()
    .replace(/\s/g, "")
    .replace(/[。.!?]+$/, "");
}
