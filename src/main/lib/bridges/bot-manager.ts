// The running bots of one platform, at most one bridge for each. The bridge's code, and the SDK with it, is loaded when
// the first bot starts.
import type { BotConfig, BotStatuses, BridgeStatus } from "@velmora/shared/types/chat-bridges.ts";
import type { BotStore } from "./bot-store.ts";
import { type BridgeLog, createBridgeLog } from "./bridge-log.ts";
import type { BridgeRegistryEntry } from "./bridge-registry.ts";
import { type ChatBindings, type DeletedWorkspace, removeStoredBindings } from "./chat-bindings.ts";

/** A running bot. It is replaced by a new one at each start. */
export interface BotBridge<Status extends BridgeStatus> {
  readonly bindings: Pick<ChatBindings, "followMovedSessions" | "removeForDeletedWorkspace">;
  start(): Promise<void>;
  /** Replaces the connection. Everything else stays, such as runs and queues. */
  renew(): Promise<void>;
  /** A bot that is replaced leaves the end of its runs to the next one, and else its chats get no more messages. */
  stop(isReplaced?: boolean): void;
  getStatus(): Status;
}

export interface BotPlatform<Bot extends BotConfig, Status, Bridge> {
  /** The platform's name in logs. */
  name: string;
  store: BotStore<Bot>;
  /** True if the bot is enabled and has its credentials. */
  isRunnable(bot: Bot): boolean;
  /** The error for a bot without credentials. */
  missingCredentials: string;
  stoppedStatus: Status;
  bindingsPath(botId: string): string;
  /** The bridge may take over from the one whose place it takes. */
  loadBridge(): Promise<(bot: Bot, replaced: Bridge | undefined) => Bridge>;
}

export class BotManager<Bot extends BotConfig, Status extends BridgeStatus, Bridge extends BotBridge<Status>> {
  /** In the order in which they were started, whatever their status. */
  protected readonly bridges = new Map<string, Bridge>();
  protected readonly log: BridgeLog;
  readonly #platform: BotPlatform<Bot, Status, Bridge>;
  /** Starts that wait for the bridge's code. They are dropped if the bot is stopped or started again meanwhile. */
  readonly #loading = new Map<string, { replaced: Bridge | undefined }>();
  /** Bots that were already started or stopped. The program starts its bots late, and must not undo that. */
  readonly #handled = new Set<string>();
  /** Changes to end a `startAll` that is in progress. */
  #round = Symbol();

  constructor(platform: BotPlatform<Bot, Status, Bridge>) {
    this.#platform = platform;
    this.log = createBridgeLog(`${platform.name} BridgeManager`);
  }

  /** Starts the bots one after another. If one fails, the others are still started. */
  async startAll(isLeftAlone = (_botId: string) => false): Promise<void> {
    const round = Symbol();
    this.#round = round;
    const bots = this.#runnableBots();
    for (const { id, name } of bots) {
      if (isLeftAlone(id)) continue;
      await this.startBot(id).catch((error) => this.log.error(`Bot "${name}" 启动失败:`, error));
      if (this.#round !== round) return;
    }
    if (bots.length > 0) this.log.info(`已启动 ${this.bridges.size}/${bots.length} 个 Bot`);
  }

  stopAll(): void {
    this.#round = Symbol();
    this.#loading.clear();
    if (this.bridges.size === 0) return;
    for (const botId of [...this.bridges.keys()]) {
      try {
        this.stopBot(botId);
      } catch (error) {
        this.log.error(`Bot ${botId} 停止失败:`, error);
      }
    }
    this.log.info("所有 Bot 已停止");
  }

  /** If the bot is running, it is started again. */
  async startBot(botId: string): Promise<void> {
    const { store, isRunnable, missingCredentials, loadBridge } = this.#platform;
    // A start that is dropped leaves what it would have taken over to the next one.
    const start = { replaced: this.bridges.get(botId) ?? this.#loading.get(botId)?.replaced };
    this.stopBot(botId, true);
    const bot = store.require(botId);
    if (!bot.enabled) throw new Error(`Bot "${bot.name}" 未启用`);
    if (!isRunnable(bot)) throw new Error(missingCredentials);
    this.#loading.set(botId, start);
    let bridge: Bridge;
    try {
      const createBridge = await loadBridge();
      if (this.#loading.get(botId) !== start) return;
      bridge = createBridge(bot, start.replaced);
    } finally {
      if (this.#loading.get(botId) === start) this.#loading.delete(botId);
    }
    this.bridges.set(botId, bridge);
    await bridge.start();
  }

  stopBot(botId: string, isReplaced = false): void {
    const bridge = this.bridges.get(botId);
    this.#handled.add(botId);
    this.#loading.delete(botId);
    this.bridges.delete(botId);
    bridge?.stop(isReplaced);
  }

  /** Called after a bot was saved: starts it with the new data, or stops it. Pages see the result in its status. */
  applySaved(bot: Bot): void {
    if (!this.#platform.isRunnable(bot)) this.stopBot(bot.id);
    else this.startBot(bot.id).catch((error) => this.log.error(`Bot "${bot.name}" 重启失败:`, error));
  }

  removeBot(botId: string): boolean {
    this.stopBot(botId);
    return this.#platform.store.remove(botId);
  }

  getStates(): BotStatuses<Status> {
    const entries = this.#platform.store
      .read()
      .bots.map(({ id, name }) => [id, { ...this.#statusOf(id), botId: id, botName: name }] as const);
    return { bots: Object.fromEntries(entries) };
  }

  /** The status of the first bot, for requests that know only one. */
  getFirstState(): Status {
    return Object.values(this.getStates().bots)[0] ?? this.#platform.stoppedStatus;
  }

  /** Bots that aren't running do this when they start. */
  followMovedSessions(): void {
    for (const bridge of this.bridges.values()) bridge.bindings.followMovedSessions();
  }

  /** Also changes the files of bots that aren't running. Returns how many bindings were removed. */
  removeBindingsForDeletedWorkspace(deleted: DeletedWorkspace): number {
    const { store, bindingsPath } = this.#platform;
    const counts = store
      .read()
      .bots.map(
        ({ id }) =>
          this.bridges.get(id)?.bindings.removeForDeletedWorkspace(deleted) ??
          removeStoredBindings(bindingsPath(id), deleted, this.log),
      );
    return counts.reduce((sum, count) => sum + count, 0);
  }

  toRegistryEntry(): BridgeRegistryEntry {
    return {
      name: `${this.#platform.name} BridgeManager`,
      shouldAutoStart: () => this.#runnableBots().length > 0,
      needsRecovery: () => [...this.bridges.values()].some(hasFailed),
      start: () => this.startAll((botId) => this.#handled.has(botId)),
      stop: () => this.stopAll(),
      recover: (force) => this.#recover(force),
    };
  }

  /** Leaves out bots that the person has stopped, since they have no bridge. */
  async #recover(force: boolean): Promise<void> {
    let failures = 0;
    for (const { id, name } of this.#runnableBots()) {
      const bridge = this.bridges.get(id);
      if (!bridge || !(force || hasFailed(bridge))) continue;
      await bridge.renew().catch((error) => {
        failures++;
        this.log.error(`Bot "${name}" 自愈恢复失败:`, error);
      });
    }
    if (failures > 0) throw new Error(`${failures} 个${this.#platform.name} Bot 自愈恢复失败`);
  }

  #runnableBots(): Bot[] {
    return this.#platform.store.read().bots.filter(this.#platform.isRunnable);
  }

  #statusOf(botId: string): Status {
    const { stoppedStatus } = this.#platform;
    if (this.#loading.has(botId)) return { ...stoppedStatus, status: "connecting" };
    return this.bridges.get(botId)?.getStatus() ?? stoppedStatus;
  }
}

function hasFailed(bridge: BotBridge<BridgeStatus>): boolean {
  return bridge.getStatus().status === "error";
}
