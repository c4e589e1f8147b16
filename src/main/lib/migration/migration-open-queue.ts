// Keeps the backup file with which the program was opened, until the page takes it. There is at most one.
import { isAutomaticMigrationFile } from "./migration-file-format.ts";

let pendingFile: string | null = null;

/** Returns true if the file was accepted. It replaces an earlier one. */
export function queueMigrationFile(filePath: string): boolean {
  if (!isAutomaticMigrationFile(filePath)) return false;
  pendingFile = filePath;
  return true;
}

export function consumePendingMigrationFile(): string | null {
  const taken = pendingFile;
  pendingFile = null;
  return taken;
}

const isMigrationFileArg = (arg: string) => !arg.startsWith("-") && isAutomaticMigrationFile(arg);

export function findMigrationFileArg(args: readonly string[]): string | null {
  return args.find(isMigrationFileArg) ?? null;
}

/** The arguments for a restart. They contain the file only if the page hasn't taken it yet. */
export function withPendingMigrationFile(args: readonly string[]): string[] {
  return [...args.filter((arg) => !isMigrationFileArg(arg)), ...(pendingFile ? [pendingFile] : [])];
}
