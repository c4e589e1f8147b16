// The file of the chat tools, which the program reads and writes too. All but the one tool stays as it is.
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { ChatToolMeta } from "@velmora/shared/types/chat.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { writeJsonFileAtomic } from "../../../../src/main/lib/storage/safe-file.ts";
import { Problem } from "../shared/commands.ts";
import { toPath } from "../shared/files.ts";

/** Headers hold keys. */
const PRIVATE = 0o600;

export interface ToolsFile {
  toolStates: Record<string, { enabled: boolean }>;
  toolCredentials: Record<string, unknown>;
  customTools: ChatToolMeta[];
}

export function readTools(): ToolsFile {
  const file = join(homeFolder(), "chat-tools.json");
  const empty = { toolStates: {}, toolCredentials: {}, customTools: [] };
  if (!existsSync(file)) return empty;
  const text = readFileSync(file, "utf8");
  try {
    const stored: unknown = JSON.parse(text.replace(/^\uFEFF/, ""));
    const whole = isRecord(stored) ? { ...empty, ...stored } : undefined;
    if (whole && [whole.toolStates, whole.toolCredentials, ...whole.customTools].every(isRecord)) return whole;
  } catch {
    // Handled like a file with the wrong content.
  }
  throw new Problem(`${file} 已损坏，没有改动它。告诉用户这个文件需要修复，不要删除或重写它。`);
}

export function writeTools(tools: ToolsFile): void {
  writeJsonFileAtomic(join(homeFolder(), "chat-tools.json"), tools, { mode: PRIVATE });
}

/** Only the second variable reaches a Windows program that is started from inside Linux. Both name the same folder. */
function homeFolder(): string {
  const folder = process.env.VELMORA_HOME || process.env.VELMORA_CONFIG_DIR;
  if (!folder) throw new Problem("没有设置环境变量 VELMORA_HOME。请在Velmora的工作中运行这个脚本。");
  return toPath(folder);
}
