// Deletes the runs and drafts of a deleted session, which contain much of its conversation. Saved workflows stay.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { getAgentDataDir } from "../storage/config-paths.ts";
import { discardFolder } from "../storage/discarded-folders.ts";
import { DRAFTS_FOLDER } from "./record-folder.ts";
import { runFolderOf, runStore } from "./run-store.ts";

/** The session's runs must have ended. */
export async function removeWorkflowsOf(sessionId: string): Promise<void> {
  for (const { id } of runStore.list(sessionId)) discardFolder(runFolderOf(id));
  if (!existsSync(join(getAgentDataDir(), DRAFTS_FOLDER))) return;
  // Loaded late, since most people have no drafts.
  const { removeDraftsOf } = await import("./drafts.ts");
  removeDraftsOf(sessionId);
}
