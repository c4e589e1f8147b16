// The texts for updates.
import type { UpdateStatus } from "@velmora/shared/types/updater.ts";

const SHOWN_NOTES = 3;

export function downloadPercent(update: UpdateStatus): number {
  return update.status === "downloading" ? Math.round(Math.min(100, Math.max(0, update.progress.percent))) : 0;
}

export function describeUpdate(update: UpdateStatus): string {
  switch (update.status) {
    case "downloading":
      return `正在后台下载 · ${downloadPercent(update)}%`;
    case "downloaded":
      return "已下载完成，重启后即可使用。";
    case "available":
      return update.installMode === "manual" ? "此版本需要下载安装包，手动安装。" : "正在后台准备更新。";
    case "checking":
      return "正在检查新版本…";
    case "not-available":
      return "当前已是最新版本。";
    case "error":
      return update.error;
    case "idle":
      // Also if the program was started from its sources, where nothing is checked.
      return "有新版本时，由你决定何时安装。";
  }
}

/** Returns the first lines that aren't empty, as plain text. */
export function releaseNoteLines(notes = ""): string[] {
  return notes
    .split("\n")
    .map((line) => line.trim())
    .filter((line) => line !== "" && !line.startsWith("#"))
    .slice(0, SHOWN_NOTES)
    .map((line) => line.replace(/^(?:[-*]|\d+\.) /, "").replace(/\*\*(.+?)\*\*/g, "$1"));
}
