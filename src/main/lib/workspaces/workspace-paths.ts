// The paths of a workspace's files. These functions never create a folder, so a deleted workspace doesn't get its
// folder back.
import { join } from "node:path";
import { getAgentDataDir } from "../storage/config-paths.ts";
import { requireFolderName } from "../storage/folder-name.ts";

/** The workspace that always exists. */
export const DEFAULT_WORKSPACE_SLUG = "default";
export const DEFAULT_WORKSPACE_NAME = "默认项目";

export function getAgentWorkspacesRoot(): string {
  return join(getAgentDataDir(), "agent-workspaces");
}

/** A path in the workspace's folder. Fails for slugs that could lead to another place, since they come from pages. */
export function workspacePath(slug: string, ...names: string[]): string {
  return join(getAgentWorkspacesRoot(), requireFolderName(slug), ...names);
}
