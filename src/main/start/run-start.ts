// Runs the steps of the start in their order. If an important one fails, the person is told why, and the window still
// opens with as many functions as possible.
import { setImmediate } from "node:timers/promises";
import { reportStartDone } from "../../host/start-state.ts";
import { getCurrentDataPaths } from "../lib/storage/config-paths.ts";
import type { StartContext, StartStep } from "./start-context.ts";

export async function runStart(steps: readonly StartStep[], context: StartContext): Promise<void> {
  const done = new Set<StartStep>();
  const times: Record<string, number> = {};
  try {
    for (const step of steps) {
      if (context.quitting.isQuitting()) return;
      if (step.when && !step.when(context)) continue;
      const begun = performance.now();
      await (step.isolated ? runIsolated(step, context) : step.run(context));
      times[step.name] = Math.round(performance.now() - begun);
      done.add(step);
      // Lets the browser open its window in the meantime.
      await setImmediate();
    }
    console.log("[启动] 各步用时（毫秒）:", JSON.stringify(times));
    reportStartDone();
  } catch (error) {
    console.error("[启动] bootstrap 致命错误，进入降级模式:", error);
    await context.host.dialogs.errorBox("Velmora启动遇到错误", describeFailure(error, context)).catch(() => {});
    for (const step of steps) {
      if (step.channels && !done.has(step) && step.when?.(context) !== false) await runIsolated(step, context);
    }
    await context.mainWindow.showAndFocus().catch((failure) => {
      console.error("[启动] 降级窗口创建也失败:", failure);
    });
  }
}

async function runIsolated(step: StartStep, context: StartContext): Promise<void> {
  try {
    await step.run(context);
  } catch (error) {
    console.error(`[启动] ${step.name} 失败（已隔离）:`, error);
  }
}

function describeFailure(error: unknown, { dataRoot }: StartContext): string {
  return [
    "部分功能可能不可用：",
    "",
    error instanceof Error ? (error.stack ?? error.message) : String(error),
    "",
    `日志位置：${getCurrentDataPaths().logs}`,
    "",
    "常见原因与排查：",
    `1. 旧版Velmora进程未退出（${process.platform === "win32" ? "在任务管理器中结束 node.exe" : "终端运行 killall Velmora"} 后重试）`,
    `2. ${dataRoot} 配置损坏（重命名 ${dataRoot} 后重启）`,
    "3. 系统 Keychain 无法解密保存的凭证（删除对应连接配置后重新登录）",
    "",
    "如需协助请到 GitHub Issues 反馈。",
  ].join("\n");
}
