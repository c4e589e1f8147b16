// Work on the stored sessions and chats that nobody waits for.
import { autoArchiveConversations } from "../lib/chat/conversation-index.ts";
import { getSettings } from "../lib/settings/settings-service.ts";
import { cleanupStaleWorkspaceAttachedPaths } from "../lib/workspaces/attached-paths.ts";
import { wasWorkspaceListRebuilt } from "../lib/workspaces/workspace-index.ts";
import type { StartContext } from "./start-context.ts";

const DAY_MS = 24 * 60 * 60 * 1000;
const ARCHIVE_AFTER_DAYS = 7;

/** Now, and once a day for as long as the program runs. */
export function startAutoArchive(context: StartContext): void {
  archiveOldWork(context);
  setInterval(archiveOldWork, DAY_MS, context).unref();
}

function archiveOldWork({ services }: StartContext): void {
  try {
    const { archiveAfterDays = ARCHIVE_AFTER_DAYS } = getSettings();
    if (archiveAfterDays <= 0) return;
    const sessions = services.agents.sessions.autoArchiveAgentSessions(archiveAfterDays);
    const chats = autoArchiveConversations(archiveAfterDays);
    if (chats + sessions > 0) console.log(`[自动归档] 已归档 ${chats} 个对话, ${sessions} 个 Agent 会话`);
  } catch (error) {
    console.error("[自动归档] 自动归档失败:", error);
  }
}

/** Temporary files and old archived works, as the settings say. It goes on behind the start. */
export function startStorageCleanup({ services }: StartContext): void {
  import("../lib/housekeeping/storage-cleanup.ts")
    .then(({ cleanupStorageAtStart }) => cleanupStorageAtStart(services.agents.sessions))
    .catch((error) => console.error("[存储清理] 启动时清理失败:", error));
}

/** What only the damaged list knew, such as a name, may be missing. */
export function tellOfRebuiltProjects({ host: { notify } }: StartContext): void {
  if (!wasWorkspaceListRebuilt() || !notify.available()) return;
  notify.show({
    title: "Velmora已修复项目列表",
    body: "项目列表的文件曾经损坏，已按本机数据重建。请检查项目是否齐全。",
  });
}

/** Folders and files that were attached once and are gone. */
export function removeDeadAttachments({ services }: StartContext): void {
  services.agents.sessions.cleanupStaleAttachedPaths();
  cleanupStaleWorkspaceAttachedPaths();
}
