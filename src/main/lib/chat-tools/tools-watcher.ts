// Reports changes of "chat-tools.json". The folder is watched and not the file, which is replaced at each write and may
// not exist yet.
import { type FSWatcher, watch } from "node:fs";
import { basename, dirname } from "node:path";
import { getChatToolsConfigPath } from "../storage/config-paths.ts";

const QUIET_MS = 500;

let watcher: FSWatcher | undefined;
let timer: NodeJS.Timeout | undefined;

export function startChatToolsWatcher(onChange: () => void): void {
  stopChatToolsWatcher();
  const path = getChatToolsConfigPath();
  try {
    watcher = watch(dirname(path), { persistent: false }, (_event, name) => {
      if (name !== null && name !== basename(path)) return;
      clearTimeout(timer);
      timer = setTimeout(() => {
        onChange();
        console.log("[Chat 工具监听] 配置变更，已通知渲染进程");
      }, QUIET_MS);
    });
    watcher.on("error", (error) => {
      console.error("[Chat 工具监听] 运行时错误，关闭监听:", error);
      stopChatToolsWatcher();
    });
    console.log("[Chat 工具监听] 已启动");
  } catch (error) {
    console.error("[Chat 工具监听] 启动失败:", error);
  }
}

export function stopChatToolsWatcher(): void {
  if (!watcher) return;
  clearTimeout(timer);
  watcher.close();
  watcher = undefined;
  console.log("[Chat 工具监听] 已停止");
}
