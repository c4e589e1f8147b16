// Starts and stops the bots of all platforms, and keeps them connected. A bot that reports an error is tried again
// every minute. After sleep or a locked screen, all connections are renewed, since they may have ended unnoticed.
import type { Off, Power } from "../../../host/host.ts";
import { createBridgeLog } from "./bridge-log.ts";

const HEALTH_CHECK_INTERVAL_MS = 60_000;
/** Tries twice, since the network may not be back at the first time. */
const POWER_RECOVERY_DELAYS_MS = [1500, 10_000];
const POWER_REASONS = { resume: "系统恢复", unlock: "系统解锁" } as const;

const log = createBridgeLog("Bridge Registry");

export interface BridgeRegistryEntry {
  name: string;
  /** True if the platform has a bot that should be running. */
  shouldAutoStart(): boolean;
  needsRecovery(): boolean;
  start(): Promise<void>;
  stop(): void;
  /** Renews the connections that have failed, or all of them with `force`. Answers in progress are not lost. */
  recover(force: boolean): Promise<void>;
}

export class BridgeRegistry {
  readonly #entries: BridgeRegistryEntry[] = [];
  readonly #timers = new Set<NodeJS.Timeout>();
  /** Present while the self-healing is on. */
  #subscriptions: Off[] | undefined;
  #isRecovering = false;

  registerBridge(entry: BridgeRegistryEntry): void {
    this.#entries.push(entry);
  }

  /** Starts all platforms at the same time, without waiting for them. */
  startAllBridges(): void {
    for (const entry of this.#entries) {
      if (entry.shouldAutoStart()) entry.start().catch((error) => log.error(`${entry.name} 自动启动失败:`, error));
    }
  }

  stopAllBridges(): void {
    for (const entry of this.#entries) {
      try {
        entry.stop();
      } catch (error) {
        log.error(`${entry.name} 停止失败:`, error);
      }
    }
  }

  startBridgeSelfHealing(power: Power): void {
    if (this.#subscriptions) return;
    this.#subscriptions = (["resume", "unlock"] as const).map((event) =>
      power.on(event, () => this.#scheduleRecoveries(POWER_REASONS[event])),
    );
    const check = () => void this.recoverAllBridges("定时健康检查", false);
    this.#timers.add(setInterval(check, HEALTH_CHECK_INTERVAL_MS).unref());
    log.info("自愈守护已启动");
  }

  stopBridgeSelfHealing(): void {
    if (!this.#subscriptions) return;
    for (const off of this.#subscriptions) off();
    this.#subscriptions = undefined;
    for (const timer of this.#timers) clearTimeout(timer);
    this.#timers.clear();
    log.info("自愈守护已停止");
  }

  /** Does nothing if another recovery is in progress. */
  async recoverAllBridges(reason: string, force: boolean): Promise<void> {
    if (this.#isRecovering) return;
    this.#isRecovering = true;
    for (const entry of this.#entries) {
      try {
        if (!(force || entry.needsRecovery()) || !entry.shouldAutoStart()) continue;
        log.info(`自愈恢复 ${entry.name}，原因：${reason}`);
        await entry.recover(force);
        log.info(`${entry.name} 自愈恢复完成`);
      } catch (error) {
        log.error(`${entry.name} 自愈恢复失败:`, error);
      }
    }
    this.#isRecovering = false;
  }

  #scheduleRecoveries(reason: string): void {
    for (const delay of POWER_RECOVERY_DELAYS_MS) {
      const timer = setTimeout(() => {
        this.#timers.delete(timer);
        void this.recoverAllBridges(reason, true);
      }, delay).unref();
      this.#timers.add(timer);
    }
  }
}
