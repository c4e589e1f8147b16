// The short remark after a finished tool call.
import { shownToolName } from "./tool-input.ts";

const FIXED = new Map([
  ["Bash", "已完成"],
  ["Glob", "已完成"],
  ["Edit", "已更新"],
  ["Write", "已写入"],
]);

/** `isError` comes from the caller, because the text isn't searched for errors. */
export function getToolResultSummary(
  toolName: string,
  result: string | undefined,
  isError = false,
): string | undefined {
  if (isError) return "失败";
  if (!result?.trim()) return undefined;
  const name = shownToolName(toolName);
  if (name === "Read") return countReadLines(result);
  if (name === "Grep") return /^\s*(?:no matches|没有匹配|未找到)/i.test(result) ? "无匹配" : undefined;
  return FIXED.get(name);
}

/** The tool's remark is the last line. All others are the file's own text, which may sound the same. */
function countReadLines(result: string): string | undefined {
  const remark = result.trimEnd().split("\n").at(-1)!;
  const total = /total\s+(\d+)\s+lines?/i.exec(remark) ?? /\blines\s.*\bof\s+(\d+)/i.exec(remark);
  if (total) return `${total[1]} 行`;
  const more = /\[(\d+)\s+more\s+lines?\s+in\s+file/i.exec(remark);
  return more ? `还有 ${more[1]} 行` : undefined;
}
