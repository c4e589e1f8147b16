// The functions with which prompts read the person's data.
import { getUserProfile } from "../settings/user-profile.ts";
import { isSkillLibraryMigrated } from "../skills/library-state.ts";
import { getSdkConfigDir, getSkillLibrarySkillsDir } from "../storage/config-paths.ts";
import { readWorkspaceProjectFile } from "../workspaces/project-file.ts";
import { getAgentWorkspaceBySlug, resolveWorkspaceFilesPath } from "../workspaces/workspace-index.ts";
import { getWorkspaceMcpConfig } from "../workspaces/workspace-mcp.ts";
import { getAgentWorkspacesRoot } from "../workspaces/workspace-paths.ts";
import type { PromptBuilderDependencies } from "./prompt-contracts.ts";

export const defaultDependencies: PromptBuilderDependencies = {
  getUserProfile,
  getAgentWorkspaceBySlug,
  getWorkspaceFilesPath: resolveWorkspaceFilesPath,
  getWorkspaceMcpConfig,
  readWorkspaceProjectFile,
  getAgentWorkspacesRoot,
  getSdkConfigDir,
  getSkillLibrarySkillsDir: () => (isSkillLibraryMigrated() ? getSkillLibrarySkillsDir() : undefined),
};
