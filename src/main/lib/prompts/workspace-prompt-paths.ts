// The folders of a workspace and its session, for the prompt. None is created.
import { join, resolve } from "node:path";
import type { PromptBuilderDependencies } from "./prompt-contracts.ts";

export interface WorkspacePromptPaths {
  workspaceRoot: string;
  sessionDir: string;
  /** For the session's plans and other notes. */
  sessionContextDir: string;
  filesPath: string;
  agentCwd: string;
  /** True if the agent works in the workspace's files, and not in the session's own folder. */
  worksInFiles: boolean;
  /** True if the workspace is in a folder of the person's own. */
  isLocalWorkspace: boolean;
  mcpConfig: string;
  skillsDir: string;
  claudeMd: string;
  autoMemoryDir: string;
  autoMemoryIndex: string;
  sdkConfigDir: string;
}

export function buildWorkspacePromptPaths(
  workspaceSlug: string,
  sessionId: string,
  agentCwd: string | undefined,
  dependencies: PromptBuilderDependencies,
): WorkspacePromptPaths {
  const workspaceRoot = join(dependencies.getAgentWorkspacesRoot(), workspaceSlug);
  const sessionDir = join(workspaceRoot, sessionId);
  const filesPath = dependencies.getWorkspaceFilesPath(workspaceSlug);
  const autoMemoryDir = join(workspaceRoot, ".claude", "memory");
  return {
    workspaceRoot,
    sessionDir,
    sessionContextDir: join(sessionDir, ".context"),
    filesPath,
    agentCwd: agentCwd ?? filesPath,
    worksInFiles: resolve(agentCwd ?? filesPath) === resolve(filesPath),
    isLocalWorkspace: Boolean(dependencies.getAgentWorkspaceBySlug(workspaceSlug)?.projectRootPath),
    mcpConfig: join(workspaceRoot, "mcp.json"),
    skillsDir: join(workspaceRoot, "skills"),
    claudeMd: join(workspaceRoot, "AGENTS.md"),
    autoMemoryDir,
    autoMemoryIndex: join(autoMemoryDir, "MEMORY.md"),
    sdkConfigDir: dependencies.getSdkConfigDir(),
  };
}
