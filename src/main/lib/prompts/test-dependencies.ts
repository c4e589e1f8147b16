// A person's data for tests of the prompts: one workspace in a folder of theirs, and any number that the program keeps.
import type { PromptBuilderDependencies } from "./prompt-contracts.ts";

export function testDependencies(changes: Partial<PromptBuilderDependencies> = {}): PromptBuilderDependencies {
  return {
    getUserProfile: () => ({ userName: "小林", avatar: "" }),
    getAgentWorkspaceBySlug: (slug) => ({
      id: slug,
      name: slug,
      slug,
      createdAt: 0,
      updatedAt: 0,
      ...(slug === "local" && { projectRootPath: "/home/lin/site" }),
    }),
    getWorkspaceFilesPath: (slug) =>
      slug === "local" ? "/home/lin/site" : `/data/agent-workspaces/${slug}/workspace-files`,
    getWorkspaceMcpConfig: () => ({ servers: {} }),
    readWorkspaceProjectFile: () => undefined,
    getAgentWorkspacesRoot: () => "/data/agent-workspaces",
    getSdkConfigDir: () => "/data/sdk-config",
    getSkillLibrarySkillsDir: () => "/data/skill-library/skills",
    ...changes,
  };
}
