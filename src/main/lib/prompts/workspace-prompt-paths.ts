// The folders of a workspace and its session, for the prompt. None is created.
import { join, resolve } from "node:path";
import type { PromptBuilderDependencies } from "./prompt-contracts.ts";

export interface WorkspacePromptPaths {
  workspaceRoot: string;
  sessionDir: string;
  /** For the session's plans and other notes. */
  sessionContextDir: string;
  projectRoot: string;
  agentCwd: string;
  /** True if the agent works in the project's files, and not in the session's own folder. */
  isProjectCwd: boolean;
  /** True if the project is in a folder of the person's own. */
  isLocalProject: boolean;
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
  const projectRoot = dependencies.getProjectFilesPath(workspaceSlug);
  const autoMemoryDir = join(workspaceRoot, ".claude", "memory");
  return {
    workspaceRoot,
    sessionDir,
    sessionContextDir: join(sessionDir, ".context"),
    projectRoot,
    agentCwd: agentCwd ?? projectRoot,
    isProjectCwd: resolve(agentCwd ?? projectRoot) === resolve(projectRoot),
    isLocalProject: Boolean(dependencies.getAgentWorkspaceBySlug(workspaceSlug)?.projectRootPath),
    mcpConfig: join(workspaceRoot, "mcp.json"),
    skillsDir: join(workspaceRoot, "skills"),
    claudeMd: join(workspaceRoot, "AGENTS.md"),
    autoMemoryDir,
    autoMemoryIndex: join(autoMemoryDir, "MEMORY.md"),
    sdkConfigDir: dependencies.getSdkConfigDir(),
  };
}
