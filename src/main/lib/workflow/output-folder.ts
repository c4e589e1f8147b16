// The folder for the files that a run makes. It lies in the person's own workspace.
import { existsSync, mkdirSync } from "node:fs";
import { rmdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { describeUnavailableRoot } from "../sessions/project-root-error.ts";
import type { StoredWorkflowRun } from "./run-store.ts";

const pathOf = (workingFolder: string, runId: string) => join(workingFolder, "工作流成果", runId);

/** Fails if the workspace's folder is gone: made anew, an empty one would pass for the workspace. */
export function makeOutputFolder(workingFolder: string, runId: string): string {
  if (!existsSync(workingFolder)) throw new Error(describeUnavailableRoot(workingFolder));
  const folder = pathOf(workingFolder, runId);
  mkdirSync(folder, { recursive: true });
  return folder;
}

/** Most runs deliver no files, and shouldn't leave empty folders in the workspace. */
export async function removeUnusedOutputFolder({ cwd, id }: StoredWorkflowRun): Promise<void> {
  const folder = pathOf(cwd, id);
  // Neither is removed when something lies in it.
  for (const path of [folder, dirname(folder)]) await rmdir(path).catch(() => {});
}
