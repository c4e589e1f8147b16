// Updates data with the product's former name: marks in session records, and the folders of default skills.
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { renameWhenFree } from "../../../host/busy-files.ts";
import { renameWithRetry } from "./fs-retry.ts";

/** The former name, which is only here. */
export const legacyPrefix = Buffer.from("b3N0cmE=", "base64").toString();

/** The former and the present names of folders. */
export const RENAMED_DEFAULT_SKILLS: readonly (readonly [legacy: string, current: string])[] = [
  "coach",
  "dev-context",
  "research-context",
].map((name) => [`${legacyPrefix}-${name}`, `velmora-${name}`]);

export const SESSION_RECORD_RENAMES: readonly (readonly [legacy: string, current: string])[] = [
  [`"provider":"${legacyPrefix}-`, '"provider":"velmora-'],
  [`<!--${legacyPrefix.toUpperCase()}_SCHEDULED_RUN-->`, "<!--VELMORA_SCHEDULED_RUN-->"],
];

export const SESSION_RECORDS_MIGRATED = ".session-records-renamed";

/** Runs once for each data folder. If a file fails, the next start tries again. */
export function migrateLegacySessionRecords(dataRoot: string): void {
  const mark = join(dataRoot, SESSION_RECORDS_MIGRATED);
  if (existsSync(mark)) return;
  const files = ["agent-sessions", "sdk-config"].flatMap((folder) => listRecordFiles(join(dataRoot, folder)));
  const failed = files.filter((file) => !renameInRecord(file));
  if (failed.length === 0) writeFileSync(mark, "");
}

function listRecordFiles(folder: string): string[] {
  if (!existsSync(folder)) return [];
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && entry.name.endsWith(".jsonl"))
    .map((entry) => join(entry.parentPath, entry.name));
}

/** Replaces bytes and not text: decoding would change damaged characters elsewhere in the file. */
function renameInRecord(file: string): boolean {
  try {
    const text = readFileSync(file, "latin1");
    const renamed = SESSION_RECORD_RENAMES.reduce((current, [from, to]) => current.replaceAll(from, to), text);
    if (renamed !== text) {
      writeFileSync(`${file}.renaming`, renamed, "latin1");
      renameWhenFree(`${file}.renaming`, file);
    }
    return true;
  } catch (error) {
    console.warn("[数据迁移] 会话记录命名迁移失败，下次启动重试:", file, error);
    return false;
  }
}

/**
 * Renames the skills in one folder. If a skill exists under both names, the one with the former name becomes a backup.
 */
export function migrateRenamedDefaultSkills(dir: string): void {
  for (const [legacy, current] of RENAMED_DEFAULT_SKILLS) {
    const from = join(dir, legacy);
    if (!existsSync(from)) continue;
    try {
      if (existsSync(join(dir, current))) {
        const backup = createBackupFolder(dir, current);
        renameWithRetry(from, join(backup, "skill"));
        console.log(`[配置] 新旧 Skill 并存，原副本保存在: ${backup}`);
      } else renameWithRetry(from, join(dir, current));
      console.log(`[配置] 已迁移内置 Skill 目录: ${current}`);
    } catch (error) {
      console.warn(`[配置] 迁移内置 Skill 目录失败 (${current}):`, error);
    }
  }
}

function createBackupFolder(dir: string, skill: string): string {
  const backups = join(dirname(dir), "skill-migration-backups", basename(dir));
  mkdirSync(backups, { recursive: true });
  return mkdtempSync(join(backups, `${skill}-`));
}
