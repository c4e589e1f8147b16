// Backup files that the person opens with the program. The desktop hands them over as an argument.
import { resolve } from "node:path";
import { MIGRATION_IPC_OPEN } from "@velmora/shared/channels/migration.ts";
import { findMigrationFileArg, queueMigrationFile } from "../lib/migration/migration-open-queue.ts";
import type { StartContext } from "./start-context.ts";

/** The first such file among the arguments of a start, which was made in the folder `cwd`. */
export async function openHandedFile(args: readonly string[], cwd: string, context: StartContext): Promise<void> {
  const file = findMigrationFileArg(args);
  if (file) await handleMigrationFileOpen(resolve(cwd, file), context);
}

/** The page takes the file when it is told, or later, when the person has signed in. */
async function handleMigrationFileOpen(filePath: string, { mainWindow }: StartContext): Promise<void> {
  if (queueMigrationFile(filePath)) await mainWindow.send(MIGRATION_IPC_OPEN);
}
