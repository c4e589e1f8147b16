// The chats of one bot and the session of each, kept in a file. An error with that file never stops the bot.
import type { BridgeChatBinding } from "@velmora/shared/types/chat-bridges.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import type { SessionIndex } from "../sessions/session-store.ts";
import { readJsonFileForUpdate, writeJsonFileAtomic } from "../storage/safe-file.ts";
import { getAgentWorkspace } from "../workspaces/workspace-index.ts";
import { tellBotsChanged } from "./bot-store.ts";
import type { BridgeLog } from "./bridge-log.ts";

/** A workspace that is being deleted, with its sessions. */
export interface DeletedWorkspace {
  workspaceId: string;
  sessionIds: ReadonlySet<string>;
}

export class ChatBindings<Binding extends BridgeChatBinding = BridgeChatBinding> {
  protected readonly byChat = new Map<string, Binding>();
  protected readonly sessions: Pick<SessionIndex, "getAgentSessionMeta">;
  readonly #path: string;
  readonly #log: BridgeLog;
  /** True if the file could not be read. It may still be intact, so it isn't overwritten then. */
  #isUnread = false;

  constructor(path: string, sessions: Pick<SessionIndex, "getAgentSessionMeta">, log: BridgeLog) {
    this.#path = path;
    this.#log = log;
    this.sessions = sessions;
    for (const binding of this.#load()) {
      if (sessions.getAgentSessionMeta(binding.sessionId)) this.byChat.set(binding.chatId, this.#follow(binding));
    }
    if (this.byChat.size > 0) log.info(`已恢复 ${this.byChat.size} 个聊天绑定`);
  }

  list(): Binding[] {
    return [...this.byChat.values()];
  }

  get(chatId: string): Binding | undefined {
    return this.byChat.get(chatId);
  }

  /**
   * The binding with the workspace that a run would have: the session's own, if it has one. Undefined if the session or
   * the workspace was deleted. The chat then starts a new session.
   */
  getUsable(chatId: string): Binding | undefined {
    const binding = this.get(chatId);
    const session = binding && this.sessions.getAgentSessionMeta(binding.sessionId);
    if (!session) return undefined;
    const { workspaceId = binding.workspaceId } = session;
    return workspaceId === "" || getAgentWorkspace(workspaceId) ? { ...binding, workspaceId } : undefined;
  }

  /** Replaces the chat's binding. */
  bind(binding: Binding): Binding {
    this.byChat.set(binding.chatId, binding);
    this.save();
    return binding;
  }

  /** Returns how many were removed. */
  remove(isMeant: (binding: Binding) => boolean): number {
    const gone = this.list().filter(isMeant);
    for (const { chatId } of gone) this.byChat.delete(chatId);
    if (gone.length > 0) this.save();
    return gone.length;
  }

  removeForDeletedWorkspace(deleted: DeletedWorkspace): number {
    return this.remove((binding) => isForDeletedWorkspace(binding, deleted));
  }

  followMovedSessions(): void {
    for (const binding of this.list()) this.byChat.set(binding.chatId, this.#follow(binding));
    if (this.byChat.size > 0) this.save();
  }

  protected save(): void {
    try {
      if (this.#isUnread) throw new Error("绑定文件未能读取，不会被覆盖");
      writeJsonFileAtomic(this.#path, this.list());
      tellBotsChanged();
    } catch (error) {
      this.#log.error("保存聊天绑定失败:", error);
    }
  }

  #load(): Binding[] {
    try {
      return readEntries(this.#path, this.#log).filter(isBridgeChatBinding) as Binding[];
    } catch (error) {
      this.#isUnread = true;
      this.#log.error("加载聊天绑定失败:", error);
      return [];
    }
  }

  /** The chat goes along when its session was moved to another workspace. */
  #follow(binding: Binding): Binding {
    const session = this.sessions.getAgentSessionMeta(binding.sessionId);
    return session ? { ...binding, workspaceId: session.workspaceId ?? "" } : binding;
  }
}

/** For a bot that isn't running. Entries that aren't valid bindings stay. Returns how many were removed. */
export function removeStoredBindings(path: string, deleted: DeletedWorkspace, log: BridgeLog): number {
  try {
    const entries = readEntries(path, log);
    const kept = entries.filter((entry) => !isBridgeChatBinding(entry) || !isForDeletedWorkspace(entry, deleted));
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

function isForDeletedWorkspace(binding: BridgeChatBinding, deleted: DeletedWorkspace): boolean {
  return binding.workspaceId === deleted.workspaceId || deleted.sessionIds.has(binding.sessionId);
}

function isBridgeChatBinding(value: unknown): value is BridgeChatBinding {
  if (!isRecord(value)) return false;
  const { chatId, sessionId, workspaceId, channelId, modelId = "" } = value;
  return [chatId, sessionId, workspaceId, channelId, modelId].every((field) => typeof field === "string");
}

function readEntries(path: string, log: BridgeLog): unknown[] {
  const stored = readJsonFileForUpdate(path) ?? [];
  if (Array.isArray(stored)) return stored;
  log.warn("绑定文件格式无效，已忽略");
  return [];
}
