// Checks whether the folders of people's projects can be used. They may be on a slow or disconnected drive. So the
// checks don't block, only a few run at the same time, and their results are shared.

import { constants } from "node:fs";
import { access, realpath, stat } from "node:fs/promises";
import { resolve } from "node:path";
import type { AgentWorkspace, ProjectRootStatus } from "@velmora/shared/types/workspace.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { shareWork } from "@velmora/shared/utils/share-work.ts";
import { awayDisks, meansGone } from "../storage/away-disks.ts";
import { listAgentWorkspaces } from "./workspace-index.ts";

const MAX_CHECKS = 4;

/** Never fails. */
export async function checkProjectRootStatus(path: string): Promise<ProjectRootStatus> {
  try {
    await awayDisks.ask([path]);
    if (!(await stat(path)).isDirectory()) return "not_directory";
    await access(path, constants.R_OK | constants.W_OK | constants.X_OK);
    return "available";
  } catch (error) {
    return meansGone(error) ? "missing" : "unavailable";
  }
}

const runningChecks = new Map<string, Promise<ProjectRootStatus>>();

/**
 * Undefined for a project without a folder of the person's. If the same folder is being checked already, returns that
 * result.
 */
export async function getLocalProjectRootStatus(path: string | undefined): Promise<ProjectRootStatus | undefined> {
  if (!path) return undefined;
  const folder = resolve(path);
  return shareWork(runningChecks, folder, () => checkProjectRootStatus(folder));
}

export async function listAgentWorkspacesWithProjectRootStatus(): Promise<AgentWorkspace[]> {
  return mapWithConcurrency(listAgentWorkspaces(), MAX_CHECKS, withProjectRootStatus);
}

export async function withProjectRootStatus(workspace: AgentWorkspace): Promise<AgentWorkspace> {
  const projectRootStatus = await getLocalProjectRootStatus(workspace.projectRootPath);
  return projectRootStatus ? { ...workspace, projectRootStatus } : workspace;
}

async function mapWithConcurrency<Item, Result>(
  items: readonly Item[],
  limit: number,
  convert: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  const waiting = items.entries();
  const work = async () => {
    for (const [index, item] of waiting) results[index] = await convert(item);
  };
  await Promise.all(Array.from({ length: limit }, work));
  return results;
}

/** Returns the real path of a folder that a person has chosen for a project. */
export async function validateProjectRoot(path: string): Promise<string> {
  try {
    const folder = await realpath(resolve(path));
    const status = await checkProjectRootStatus(folder);
    if (status === "not_directory") throw new Error("选择的路径不是文件夹");
    if (status !== "available") throw new Error("选择的文件夹不可访问");
    return folder;
  } catch (error) {
    const reason = errorMessage(error, "无法访问选择的文件夹");
    throw new Error(`项目文件夹无效: ${reason}`, { cause: error });
  }
}
