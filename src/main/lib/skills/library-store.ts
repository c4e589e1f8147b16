// The skill library, shared by all workspaces and specialists of the account. Each skill is a folder. An index contains
// where each came from and whether it is switched on. Both are read each time, so that folders that people add by hand
// are found at once.
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { LibrarySkillEntry, LibrarySkillOrigin } from "@velmora/shared/types/skill.ts";
import type { SkillSelection } from "@velmora/shared/types/specialist.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { getSkillLibraryIndexPath, getSkillLibrarySkillsDir } from "../storage/config-paths.ts";
import { defaultSkillCopyFilter, parseSkillVersion } from "../storage/default-skills.ts";
import { replaceTextFile } from "../storage/edited-file.ts";
import { rmSyncWithRetry } from "../storage/fs-retry.ts";
import { readJsonFileForUpdate, readJsonFileSafe, writeJsonFileAtomic } from "../storage/safe-file.ts";
import { composeSkillFile, type SkillTexts } from "./library-skill-text.ts";
import { isSkillLibraryMigrated } from "./library-state.ts";
import { hasSkillEntry, resolveSkillFile } from "./skill-folders.ts";
import { copySkillFolder, moveSkillFolder, replaceSkillFolder } from "./skill-replacement.ts";

const INDEX_VERSION = 1;
const SAFE_SLUG = /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/;

/** The entry that was changed last comes last. */
export interface SkillLibraryIndex {
  version: number;
  skills: LibrarySkillEntry[];
}

// --- Looking ---------------------------------------------------------------------------------------------------------

export function isSafeSlug(slug: unknown): slug is string {
  return typeof slug === "string" && SAFE_SLUG.test(slug);
}

export function getLibrarySkillDir(slug: string): string {
  if (!isSafeSlug(slug)) throw new Error(`技能名不合法: ${slug}`);
  return join(getSkillLibrarySkillsDir(), slug);
}

/** The index as it is stored, including entries without a folder. */
export function readSkillLibraryIndex(read = readJsonFileSafe): SkillLibraryIndex {
  const accepts = (value: unknown) => isRecord(value) && Array.isArray(value.skills);
  const stored = read<SkillLibraryIndex>(getSkillLibraryIndexPath(), { accepts });
  const skills = (stored?.skills ?? []).filter((entry) => isRecord(entry) && isSafeSlug(entry.slug));
  return { version: stored?.version ?? INDEX_VERSION, skills };
}

/**
 * All skills that have a folder. Those in the index come first. A skill without an entry counts as imported and
 * switched on.
 */
export function listLibrarySkills(read = readJsonFileSafe): LibrarySkillEntry[] {
  const indexed = readSkillLibraryIndex(read).skills;
  const known = new Set(indexed.map(({ slug }) => slug));
  return [
    ...indexed.filter(({ slug }) => hasSkillEntry(getLibrarySkillDir(slug))),
    ...listUnindexedSlugs(known).map(describeUnindexed),
  ];
}

function listUnindexedSlugs(known: ReadonlySet<string>): string[] {
  const folder = getSkillLibrarySkillsDir();
  if (!existsSync(folder)) return [];
  return readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isDirectory() && isSafeSlug(entry.name) && !known.has(entry.name))
    .map(({ name }) => name)
    .filter((slug) => hasSkillEntry(join(folder, slug)));
}

function describeUnindexed(slug: string): LibrarySkillEntry {
  const folder = getLibrarySkillDir(slug);
  const { mtimeMs } = statSync(folder);
  const version = parseSkillVersion(folder);
  return { slug, enabled: true, origin: "imported", version, addedAt: mtimeMs, updatedAt: mtimeMs };
}

function requireListed(slug: string, read = readJsonFileSafe): LibrarySkillEntry {
  const entry = listLibrarySkills(read).find((candidate) => candidate.slug === slug);
  if (!entry) throw new Error(`技能库里没有技能: ${slug}`);
  return entry;
}

export function readLibrarySkillContent(slug: string): string {
  requireListed(slug);
  return readFileSync(resolveSkillFile(getLibrarySkillDir(slug)), "utf8");
}

/** The folders of the selected skills, if they are switched on, in the order of the library. */
export function resolveLibrarySkillDirs(selection: SkillSelection, excluded?: ReadonlySet<string>): string[] {
  return listLibrarySkills()
    .filter(({ slug, enabled }) => enabled && !excluded?.has(slug) && (selection === "all" || selection.includes(slug)))
    .map(({ slug }) => getLibrarySkillDir(slug));
}

/** The default skills that aren't copied to workspaces, because these use the library's. */
export function getLibraryOwnedSkillSlugs(): Set<string> {
  return new Set(isSkillLibraryMigrated() ? readSkillLibraryIndex().skills.map(({ slug }) => slug) : []);
}

// --- Changing --------------------------------------------------------------------------------------------------------
//
// The index is read before a change, which fails if that isn't possible, and written at the end.

export interface InstallLibrarySkillInput {
  sourceDir: string;
  slug: string;
  origin: LibrarySkillOrigin;
  /**
   * The hash of the source. It shows later whether anybody has changed the skill, since only unchanged skills are
   * updated.
   */
  contentHash?: string;
  overwrite?: boolean;
  /**
   * `sourceDir` is a temporary copy, which is moved into the library. Afterwards it may contain the old skill, and the
   * caller removes it.
   */
  move?: boolean;
}

export function installLibrarySkill(input: InstallLibrarySkillInput): LibrarySkillEntry {
  const { sourceDir, slug, origin, contentHash, overwrite, move = false } = input;
  const folder = getLibrarySkillDir(slug);
  const entry = readSkillLibraryIndex(readJsonFileForUpdate).skills.find((candidate) => candidate.slug === slug);
  const isHere = existsSync(folder);
  if (isHere && !overwrite) throw new Error(`技能库里已有技能: ${slug}`);
  // An entry without a folder only says that the skill was deleted.
  const previous = isHere ? entry : undefined;
  putInPlace(sourceDir, folder, move);
  return saveEntry({
    slug,
    enabled: previous?.enabled ?? true,
    origin,
    version: parseSkillVersion(folder),
    ...(contentHash !== undefined && { contentHash }),
    addedAt: previous?.addedAt ?? Date.now(),
    updatedAt: Date.now(),
  });
}

/** Replaces the content. Origin and switch stay, and the skill counts as changed by the person. */
export function replaceLibrarySkillFromDir(slug: string, sourceDir: string, { move = false } = {}): LibrarySkillEntry {
  const previous = requireListed(slug, readJsonFileForUpdate);
  const folder = getLibrarySkillDir(slug);
  putInPlace(sourceDir, folder, move);
  return saveEntry({ ...previous, version: parseSkillVersion(folder), updatedAt: Date.now(), edited: true });
}

function putInPlace(sourceDir: string, folder: string, move: boolean): void {
  if (!hasSkillEntry(sourceDir)) throw new Error(`不是技能目录（缺少 SKILL.md）: ${sourceDir}`);
  mkdirSync(getSkillLibrarySkillsDir(), { recursive: true });
  if (move) moveSkillFolder(sourceDir, folder);
  else replaceSkillFolder(folder, (newDir) => copySkillFolder(sourceDir, newDir, defaultSkillCopyFilter));
}

/** The caller must have checked the texts. */
export function createLibrarySkill(texts: SkillTexts): LibrarySkillEntry {
  const slug = `my-skill-${randomUUID()}`;
  replaceSkillFolder(getLibrarySkillDir(slug), (newDir) => {
    mkdirSync(newDir, { recursive: true });
    writeFileSync(join(newDir, "SKILL.md"), composeSkillFile(texts), "utf8");
  });
  return saveEntry({ slug, enabled: true, origin: "imported", addedAt: Date.now(), updatedAt: Date.now() });
}

/** Changes only the "SKILL.md". */
export function updateLibrarySkill({ slug, ...texts }: SkillTexts & { slug: string }): void {
  const entry = requireListed(slug, readJsonFileForUpdate);
  const current = readLibrarySkillContent(slug);
  replaceTextFile(resolveSkillFile(getLibrarySkillDir(slug)), composeSkillFile(texts, current));
  saveEntry({ ...entry, updatedAt: Date.now(), edited: true });
}

export function setLibrarySkillEnabled(slug: string, enabled: boolean): void {
  const entry = readSkillLibraryIndex().skills.find((candidate) => candidate.slug === slug) ?? requireListed(slug);
  saveEntry({ ...entry, enabled, updatedAt: Date.now() });
}

export function removeLibrarySkill(slug: string): void {
  rmSyncWithRetry(getLibrarySkillDir(slug), { recursive: true, force: true });
  writeSkillLibraryIndex(readSkillLibraryIndex(readJsonFileForUpdate).skills.filter((entry) => entry.slug !== slug));
}

export function saveEntry(entry: LibrarySkillEntry): LibrarySkillEntry {
  const others = readSkillLibraryIndex(readJsonFileForUpdate).skills.filter(({ slug }) => slug !== entry.slug);
  writeSkillLibraryIndex([...others, entry]);
  return entry;
}

function writeSkillLibraryIndex(skills: readonly LibrarySkillEntry[]): void {
  mkdirSync(getSkillLibrarySkillsDir(), { recursive: true });
  writeJsonFileAtomic(getSkillLibraryIndexPath(), { version: INDEX_VERSION, skills });
}
