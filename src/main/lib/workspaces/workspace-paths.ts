// Where the files of a workspace lie. Asking creates nothing: a look at a deleted project must not bring its folder back.
import { join } from "node:path";
import { getAgentDataDir } from "../storage/config-paths.ts";
import { requireFolderName } from "../storage/folder-name.ts";

/** The workspace that is always there. */
export const DEFAULT_WORKSPACE_SLUG = "default";
export const DEFAULT_WORKSPACE_NAME = "默认项目";

export function getAgentWorkspacesRoot(): string {
  return join(getAgentDataDir(), "agent-workspaces");
}

/** The workspace's own folder, or what lies in it. Slugs come from pages: one that could lead elsewhere is refused. */
export function workspacePath(slug: string, ...names: string[]): string {
  return join(getAgentWorkspacesRoot(), requireFolderName(slug), ...names);
}
