// The file that holds the bots of one platform. Nothing is cached, so pages and bridges always see the same.
import type { BotConfig, MultiBotConfig } from "@velmora/shared/types/chat-bridges.ts";
import { splitSenderIds } from "@velmora/shared/utils/bot-rules.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { Emitter } from "../../../host/emitter.ts";
import { readJsonFileForUpdate, readJsonFileSafe, writeJsonFileAtomic } from "../storage/safe-file.ts";
import type { BridgeLog } from "./bridge-log.ts";

const VERSION = 2;

const events = new Emitter<{ changed: () => void }>();
/** Called after each change of a bot, or of what its chats are bound to. */
export const onBotsChanged = (listener: () => void) => events.on("changed", listener);
export const tellBotsChanged = () => events.emit("changed");

type Stored = Record<string, unknown>;

export interface BotFile<Bot> {
  path(): string;
  log: BridgeLog;
  /** Version 1 held one bot. */
  migrateV1(stored: Stored): Bot | undefined;
  /** Completes the bots of an older file before they are used. */
  upgrade?: { isNeeded(bots: Bot[]): boolean; apply(bots: Bot[]): void };
}

export class BotStore<Bot extends BotConfig> {
  readonly #file: BotFile<Bot>;

  constructor(file: BotFile<Bot>) {
    this.#file = file;
  }

  /** Never fails. A file that can't be read, or is from a later version, counts as empty. */
  read(): MultiBotConfig<Bot> {
    try {
      return { version: VERSION, bots: this.#look() };
    } catch (error) {
      this.#file.log.error("读取配置文件失败:", error);
      return { version: VERSION, bots: [] };
    }
  }

  find(id: string): Bot | undefined {
    return this.read().bots.find((bot) => bot.id === id);
  }

  require(id: string): Bot {
    return requireBot(this.read().bots, id);
  }

  /** `make` gets the present version of the bot, if there is one, and all other bots. */
  save(id: string | undefined, make: (stored: Bot | undefined, others: Bot[]) => Bot): Bot {
    const bots = this.#readForChange();
    const stored = id ? requireBot(bots, id) : undefined;
    const others = bots.filter((bot) => bot !== stored);
    const saved = make(stored, others);
    this.#write(stored ? bots.with(bots.indexOf(stored), saved) : [...bots, saved]);
    this.#file.log.info(stored ? `Bot "${saved.name}" 已更新` : `新 Bot "${saved.name}" 已创建 (${saved.id})`);
    return saved;
  }

  setDefaultWorkspace(id: string, defaultWorkspaceId: string): Bot {
    return this.save(id, (stored) => ({ ...stored!, defaultWorkspaceId }));
  }

  /** Removes the bot. The file with its chats stays. */
  remove(id: string): boolean {
    const bots = this.#readForChange();
    const removed = bots.find((bot) => bot.id === id);
    if (!removed) return false;
    this.#write(bots.filter((bot) => bot !== removed));
    this.#file.log.info(`Bot "${removed.name}" 已删除`);
    return true;
  }

  #look(): Bot[] {
    const stored = readJsonFileSafe<Stored>(this.#file.path(), { accepts: isRecord });
    if (!stored || isNewer(stored)) return [];
    const bots = currentBots<Bot>(stored);
    return bots && !this.#file.upgrade?.isNeeded(bots) ? bots : this.#readForChange();
  }

  #readForChange(): Bot[] {
    const { path, log, migrateV1, upgrade } = this.#file;
    const stored = readJsonFileForUpdate<Stored>(path(), { accepts: isRecord });
    if (!stored) return [];
    if (isNewer(stored)) throw new Error("连接配置来自更新版本的Velmora，请升级后再修改");
    const bots = currentBots<Bot>(stored);
    if (!bots) {
      const migrated = migrateV1(stored);
      this.#write(migrated ? [migrated] : []);
      log.info("已从 v1 迁移到 v2 多 Bot 格式");
      return migrated ? [migrated] : [];
    }
    if (upgrade?.isNeeded(bots)) {
      upgrade.apply(bots);
      this.#write(bots);
    }
    return bots;
  }

  #write(bots: Bot[]): void {
    writeJsonFileAtomic(this.#file.path(), { version: VERSION, bots });
    tellBotsChanged();
  }
}

/** If a save doesn't contain the list of allowed senders, the stored list is kept. */
export function mergeAllowedSenders(
  given: unknown,
  stored: BotConfig | undefined,
  added?: string,
): string[] | undefined {
  const ids: unknown[] | undefined = Array.isArray(given) ? given : stored?.allowedSenderIds;
  if (!ids && !added) return undefined;
  const texts = [...(ids ?? []), added].filter((id) => typeof id === "string");
  return [...new Set(texts.flatMap(splitSenderIds))];
}

function requireBot<Bot extends BotConfig>(bots: Bot[], id: string): Bot {
  const bot = bots.find((each) => each.id === id);
  if (!bot) throw new Error(`Bot ${id} 不存在`);
  return bot;
}

function isNewer({ version }: Stored): boolean {
  return typeof version === "number" && version > VERSION;
}

function currentBots<Bot>({ version, bots }: Stored): Bot[] | undefined {
  return version === VERSION && Array.isArray(bots) ? (bots.filter(isRecord) as Bot[]) : undefined;
}
