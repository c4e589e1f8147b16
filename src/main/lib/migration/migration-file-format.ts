// The kinds of backup files, known by their extensions, and the dialogs that choose one.
import { homedir } from "node:os";
import { extname, join } from "node:path";
import type { MigrationMode } from "@velmora/shared/types/migration.ts";
import type { OpenDialogOptions } from "../../../host/host.ts";

export interface MigrationFileFormat {
  mode: MigrationMode;
  /** Older files may come from another product. They can only be imported, and only if the person chooses them. */
  generation: "velmora-personal" | "velmora";
}

export const VELMORA_MIGRATION_EXTENSIONS = { personal: "velmora-personal-backup", share: "velmora-personal-share" };
const EARLIER_EXTENSIONS = { personal: "velmora-backup", share: "velmora-share" };

const FORMAT_BY_EXTENSION = new Map<string, MigrationFileFormat>(
  (["personal", "share"] as const).flatMap((mode) => [
    [`.${VELMORA_MIGRATION_EXTENSIONS[mode]}`, { mode, generation: "velmora-personal" }],
    [`.${EARLIER_EXTENSIONS[mode]}`, { mode, generation: "velmora" }],
  ]),
);

export function parseMigrationMode(value: unknown): MigrationMode {
  if (value === "personal" || value === "share") return value;
  throw new Error("不支持的迁移模式");
}

export function classifyMigrationFile(filePath: unknown): MigrationFileFormat | null {
  return (typeof filePath === "string" && FORMAT_BY_EXTENSION.get(extname(filePath).toLowerCase())) || null;
}

export function isAutomaticMigrationFile(filePath: string): boolean {
  return classifyMigrationFile(filePath)?.generation === "velmora-personal";
}

export function assertMigrationImportPath(filePath: string): MigrationFileFormat {
  const format = classifyMigrationFile(filePath);
  if (!format) throw new Error("不支持的迁移文件格式");
  return format;
}

export function assertMigrationExportPath(filePath: string, mode: MigrationMode): MigrationFileFormat {
  const format = classifyMigrationFile(filePath);
  if (format?.generation === "velmora-personal" && format.mode === mode) return format;
  throw new Error(`只能导出为 .${VELMORA_MIGRATION_EXTENSIONS[mode]}`);
}

export function createMigrationOpenDialogOptions(): OpenDialogOptions {
  return {
    title: "选择迁移文件",
    filters: [
      { name: "Velmora迁移文件", extensions: Object.values(VELMORA_MIGRATION_EXTENSIONS) },
      { name: "旧个人版兼容文件（手动导入，来源未确认）", extensions: Object.values(EARLIER_EXTENSIONS) },
    ],
  };
}

/** The data folder isn't proposed, since a backup would get lost there together with what it is for. */
export function createMigrationSaveDialogOptions(mode: MigrationMode, now: Date) {
  const extension = VELMORA_MIGRATION_EXTENSIONS[mode];
  return {
    title: "保存迁移文件",
    defaultPath: join(homedir(), `velmora-migration-${now.toISOString().slice(0, 10)}.${extension}`),
    filters: [{ name: mode === "personal" ? "Velmora个人备份" : "Velmora共享包", extensions: [extension] }],
  };
}
