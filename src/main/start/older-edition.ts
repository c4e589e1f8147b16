// Imports the data of the older personal edition with the present stores.
import { existsSync } from "node:fs";
import { dirname, join } from "node:path";
import type { CurrentStores } from "../../personal/import-v1.ts";
import { listModelChannels } from "../lib/models/model-channels.ts";
import { resolveSkillDir, toggleWorkspaceSkill } from "../lib/skills/workspace-skills.ts";
import { getConfigDir } from "../lib/storage/config-paths.ts";
import { createAgentWorkspace } from "../lib/workspace-setup/workspace-lifecycle.ts";
import { isProjectTemplate } from "../lib/workspaces/project-file.ts";
import { listAgentWorkspaces } from "../lib/workspaces/workspace-index.ts";
import { getEditableWorkspaceMcpConfig, saveWorkspaceMcpConfig } from "../lib/workspaces/workspace-mcp.ts";
import type { StartContext } from "./start-context.ts";

export const CURRENT_STORES: Omit<CurrentStores, "sessions" | "secrets"> = {
  listModelChannels,
  listAgentWorkspaces,
  createAgentWorkspace,
  resolveSkillDir,
  toggleWorkspaceSkill,
  getEditableWorkspaceMcpConfig,
  saveWorkspaceMcpConfig,
  isProjectTemplate,
};

export async function importOlderEdition({ account, host, services }: StartContext): Promise<void> {
  // The present data folder is inside the account's folder, which also contains the older files.
  const accountFolder = dirname(getConfigDir());
  if (!existsSync(join(accountFolder, "work.json"))) return;
  const { importPersonalV1 } = await import("../../personal/import-v1.ts");
  const stores = { ...CURRENT_STORES, sessions: services.agents.sessions, secrets: host.secrets };
  if (await importPersonalV1(accountFolder, stores)) return;
  account.opened.startupNotice = "部分旧版数据未能导入，下次启动时会重试";
}
