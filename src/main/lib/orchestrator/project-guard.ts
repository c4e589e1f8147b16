// Workspaces of cloud projects (team edition) may only run agents while their project is under way.
import { projectLifecycleCapabilities } from "@velmora/shared/config/project-lifecycle.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";

export type ProjectStatusResolver = (projectId: string) => Promise<string>;

/** Without a resolver, the stored status counts. */
export async function assertProjectWorkspaceExecutionAllowed(
  workspace: AgentWorkspace | undefined,
  resolveStatus: ProjectStatusResolver | undefined,
): Promise<void> {
  if (workspace?.sourceKind !== "project") return;
  let status = workspace.projectStatus;
  if (resolveStatus) {
    try {
      status = workspace.projectId ? await resolveStatus(workspace.projectId) : undefined;
    } catch (error) {
      const message = "无法确认项目的最新状态，本机 Harness 已停止执行。请恢复云端连接后重试。";
      throw new Error(message, { cause: error });
    }
  }
  if (status && projectLifecycleCapabilities(status)?.canMutateProjectWork) return;
  throw new Error(
    `项目当前为${status || "未知"}状态，本机 Harness 只能在进行中的项目工作区执行。你仍可查看本机文件，或在云 Agent 聊天中进行只读咨询。`,
  );
}
