// Opens a backup file with which the program was started. Its path is one of the arguments.
import { resolve } from "node:path";
import { MIGRATION_IPC_OPEN } from "@velmora/shared/channels/migration.ts";
import { findMigrationFileArg, queueMigrationFile } from "../lib/migration/migration-open-queue.ts";
import type { StartContext } from "./start-context.ts";

/** Opens the first backup file among the arguments. `cwd` is the folder in which the program was started. */
export async function openHandedFile(args: readonly string[], cwd: string, context: StartContext): Promise<void> {
  const file = findMigrationFileArg(args);
  if (file) await handleMigrationFileOpen(resolve(cwd, file), context);
}

/** The page takes the file when it gets the event, or after the person has signed in. */
async function handleMigrationFileOpen(filePath: string, { mainWindow }: StartContext): Promise<void> {
  if (queueMigrationFile(filePath)) await mainWindow.send(MIGRATION_IPC_OPEN);
}
