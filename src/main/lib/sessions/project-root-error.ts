// The problem of a project whose folder on this computer can't be used, for requests that fail with it.
import type { ProjectRootStatus } from "@velmora/shared/types/workspace.ts";
import { awayDisks, DiskAwayError } from "../storage/away-disks.ts";

export const LOCAL_PROJECT_ROOT_UNAVAILABLE_CODE = "local_project_root_unavailable";

export function createLocalProjectRootUnavailableError(path: string, status?: ProjectRootStatus): Error {
  return Object.assign(new Error(`本地项目根目录不可用: ${describeUnavailableRoot(path)}`), {
    code: LOCAL_PROJECT_ROOT_UNAVAILABLE_CODE,
    details: describeRootStatus(status),
  });
}

export function describeUnavailableRoot(path: string): string {
  if (awayDisks.isAway(path)) return new DiskAwayError(path).message;
  return `本地项目根目录不存在或无法访问：${path}。请在Velmora中重新选择项目文件夹。`;
}

export function describeRootStatus(status: ProjectRootStatus | undefined): string[] | undefined {
  return status && [`目录状态: ${status}`];
}
