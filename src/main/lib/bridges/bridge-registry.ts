// Starts and stops the bots of all platforms together, and keeps them connected: one that reports an error is tried again
// every minute, and after sleep or a locked screen every connection is renewed, since it may be dead without knowing.
import type { Off, Power } from "../../../host/host.ts";
import { createBridgeLog } from "./bridge-log.ts";

const DEFAULT_HEALTH_CHECK_INTERVAL_MS = 60_000;
/** The network may not be back at the first. */
const POWER_RECOVERY_DELAYS_MS = [1500, 10_000];
const POWER_REASONS = { resume: "系统恢复", unlock: "系统解锁" } as const;

const log = createBridgeLog("Bridge Registry");

export interface BridgeRegistryEntry {
  name: string;
  /** It is configured to run. */
  shouldAutoStart(): boolean;
  needsRecovery(): boolean;
  start(): Promise<void>;
  stop(): void;
  /** Renews the connections that have failed; with `force` all of them. No answer under way is lost by it. */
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

  /** Side by side, and without waiting for them. */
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

  startBridgeSelfHealing(power: Power, healthCheckIntervalMs = DEFAULT_HEALTH_CHECK_INTERVAL_MS): void {
    if (this.#subscriptions) return;
    this.#subscriptions = (["resume", "unlock"] as const).map((event) =>
      power.on(event, () => this.#scheduleRecoveries(POWER_REASONS[event])),
    );
    if (healthCheckIntervalMs > 0) {
      const check = () => void this.recoverAllBridges("定时健康检查", false);
      this.#timers.add(setInterval(check, healthCheckIntervalMs).unref());
    }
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

  /** A call that meets a pass under way is dropped. */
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
