// Keeps the computer awake while the session mirror is on, since the person may continue on the phone. These functions
// never fail.
import type { AppSettings } from "@velmora/shared/types/settings.ts";
import type { Power, SleepBlocker } from "../../../host/host.ts";

let blocker: SleepBlocker | undefined;

export function syncFeishuSyncSleepBlocker(power: Power, settings: Pick<AppSettings, "feishuSessionMirror">): void {
  if (settings.feishuSessionMirror?.mode !== "stream") stopFeishuSyncSleepBlocker();
  else if (!blocker?.isHeld()) start(power);
}

function start(power: Power): void {
  try {
    blocker = power.keepAwake();
    console.log("[飞书防休眠] 已启用，飞书实时同步期间阻止系统休眠（允许息屏锁屏）");
  } catch (error) {
    console.error("[飞书防休眠] 同步状态失败:", error);
  }
}

export function stopFeishuSyncSleepBlocker(): void {
  const held = blocker?.isHeld() ? blocker : undefined;
  blocker = undefined;
  if (!held) return;
  try {
    held.release();
    console.log("[飞书防休眠] 已关闭");
  } catch (error) {
    console.error("[飞书防休眠] 关闭失败:", error);
  }
}
