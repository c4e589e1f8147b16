// The paths of a workspace's files. These functions never create a folder, so a deleted workspace doesn't get its
// folder back.
import { join } from "node:path";
import { getAgentDataDir } from "../storage/config-paths.ts";
import { requireFolderName } from "../storage/folder-name.ts";

/** The workspace that always exists. */
export const DEFAULT_WORKSPACE_SLUG = "default";
export const DEFAULT_WORKSPACE_NAME = "默认项目";

/** What a workspace's folder has beside the folders of its sessions, which are named after their ids. */
const OTHER_FOLDERS = ["workspace-files", "skills", "skills-inactive", "skills-migrated", "skill-migration-backups"];

export const isSessionFolder = (name: string) => !name.startsWith(".") && !OTHER_FOLDERS.includes(name);

export function getAgentWorkspacesRoot(): string {
  return join(getAgentDataDir(), "agent-workspaces");
}

/** A path in the workspace's folder. Fails for slugs that could lead to another place, since they come from pages. */
export function workspacePath(slug: string, ...names: string[]): string {
  return join(getAgentWorkspacesRoot(), requireFolderName(slug), ...names);
}
