// Saves the person's files in a session or its workspace. The folder watcher also reports these files, and during a run
// they would be treated as changes by the agent.
import type { SavedFile, SaveFilesToSessionInput, SaveFilesToWorkspaceInput } from "@velmora/shared/types/files.ts";
import { normalizePathForCompare } from "../rules/paths.ts";

/** Longer than the maximum delay of the folder watcher. */
const TOLD_WITHIN_MS = 3000;

const placed = new Set<string>();

export async function placeInSession(input: SaveFilesToSessionInput): Promise<SavedFile[]> {
  return note(await pageBridge.saveFilesToAgentSession(input));
}

export async function placeInWorkspace(input: SaveFilesToWorkspaceInput): Promise<SavedFile[]> {
  return note(await pageBridge.saveFilesToWorkspaceFiles(input));
}

function note(saved: SavedFile[]): SavedFile[] {
  for (const { targetPath } of saved) {
    const path = normalizePathForCompare(targetPath);
    placed.add(path);
    setTimeout(() => placed.delete(path), TOLD_WITHIN_MS);
  }
  return saved;
}

/** Returns true for the watcher's first report about such a file. Later reports are real changes. */
export function forgetPlaced(path: string): boolean {
  return placed.delete(normalizePathForCompare(path));
}
