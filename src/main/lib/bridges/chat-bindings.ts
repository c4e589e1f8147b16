// Which chat belongs to which session, in one file for each bot. An error with that file never stops the bot.
import type { BridgeChatBinding } from "@velmora/shared/types/chat-bridges.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import type { SessionIndex } from "../sessions/session-store.ts";
import { readJsonFileForUpdate, writeJsonFileAtomic } from "../storage/safe-file.ts";
import { tellBotsChanged } from "./bot-store.ts";
import type { BridgeLog } from "./bridge-log.ts";

export interface BridgeChatBindingStore<Binding extends BridgeChatBinding = BridgeChatBinding> {
  load(): Binding[];
  save(bindings: readonly Binding[]): void;
}

/** A workspace that is being deleted, with its sessions. */
export interface DeletedWorkspace {
  workspaceId: string;
  sessionIds: ReadonlySet<string>;
}

export function createJsonBridgeChatBindingStore<Binding extends BridgeChatBinding>(
  path: string,
  log: BridgeLog,
): BridgeChatBindingStore<Binding> {
  /** True if the file could not be read. It may still be intact, so it isn't overwritten then. */
  let isUnread = false;
  return {
    load() {
      try {
        const entries = readEntries(path, log);
        isUnread = false;
        return entries.filter(isBridgeChatBinding) as Binding[];
      } catch (error) {
        isUnread = true;
        log.error("加载聊天绑定失败:", error);
        return [];
      }
    },
    save(bindings) {
      try {
        if (isUnread) throw new Error("绑定文件未能读取，不会被覆盖");
        writeJsonFileAtomic(path, bindings);
        tellBotsChanged();
      } catch (error) {
        log.error("保存聊天绑定失败:", error);
      }
    },
  };
}

export function isBridgeChatBinding(value: unknown): value is BridgeChatBinding {
  if (!isRecord(value)) return false;
  const { chatId, sessionId, workspaceId, channelId, modelId = "" } = value;
  return [chatId, sessionId, workspaceId, channelId, modelId].every((field) => typeof field === "string");
}

/** The chat goes along when its session was moved to another workspace. */
export function followSession<Binding extends BridgeChatBinding>(
  binding: Binding,
  sessions: Pick<SessionIndex, "getAgentSessionMeta">,
): Binding {
  const session = sessions.getAgentSessionMeta(binding.sessionId);
  return session ? { ...binding, workspaceId: session.workspaceId ?? "" } : binding;
}

export function isBindingForDeletedWorkspace(binding: BridgeChatBinding, deleted: DeletedWorkspace): boolean {
  return binding.workspaceId === deleted.workspaceId || deleted.sessionIds.has(binding.sessionId);
}

/** For a bot that isn't running. Entries that aren't valid bindings stay. Returns how many were removed. */
export function removeStoredBindings(path: string, deleted: DeletedWorkspace, log: BridgeLog): number {
  try {
    const entries = readEntries(path, log);
    const kept = entries.filter(
      (entry) => !isBridgeChatBinding(entry) || !isBindingForDeletedWorkspace(entry, deleted),
    );
    if (kept.length < entries.length) {
      writeJsonFileAtomic(path, kept);
      tellBotsChanged();
    }
    return entries.length - kept.length;
  } catch (error) {
    log.error(`清理失效聊天绑定失败 (${path}):`, error);
    return 0;
  }
}

function readEntries(path: string, log: BridgeLog): unknown[] {
  const stored = readJsonFileForUpdate(path) ?? [];
  if (Array.isArray(stored)) return stored;
  log.warn("绑定文件格式无效，已忽略");
  return [];
}
