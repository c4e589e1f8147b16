// Holds the one backup file that was handed to the program, until the page takes it.
import { isAutomaticMigrationFile } from "./migration-file-format.ts";

let pendingFile: string | null = null;

/** True when the path is now held, in place of any other. */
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

/** The arguments for a relaunch: a file that still waits goes along, and one that was taken doesn't come back. */
export function withPendingMigrationFile(args: readonly string[]): string[] {
  return [...args.filter((arg) => !isMigrationFileArg(arg)), ...(pendingFile ? [pendingFile] : [])];
}
