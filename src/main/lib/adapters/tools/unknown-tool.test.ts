import { expect, test } from "vitest";
import { describeUnknownTool } from "./unknown-tool.ts";

const DECLARED = [
  "read",
  "edit",
  "find",
  "bash",
  "grep",
  "TaskCreate",
  "TodoRead",
  "WebFetch",
  "WebSearch",
  "BrowserObserve",
  "BrowserFill",
  "mcp__automation__create_automation",
  "mcp__books__create_book",
  "mcp__books__delete_book",
];

test.each([
  ["Glob", "最接近的是 find"],
  ["apply_patch", "最接近的是 edit"],
  ["apply_diff", "最接近的是 edit"],
  ["replace_in_file", "最接近的是 edit"],
  ["execute_bash", "最接近的是 bash"],
  ["search_files", "最接近的是 grep"],
  ["codebase_search", "最接近的是 grep"],
  ["complete_book", "最接近的是 mcp__books__create_book"],
  ["TodoWrite", "最接近的是 TaskCreate"],
  ["todo_write", "最接近的是 TaskCreate"],
  ["CronCreate", "最接近的是 mcp__automation__create_automation"],
  ["browser_type", "最接近的是 BrowserFill"],
  ["browser_observe", "最接近的是 BrowserObserve"],
  ["web_fetch_page", "最接近的是 WebFetch"],
  ["create_book", "最接近的是 mcp__books__create_book"],
  ["send", "最接近的是 mcp__mail__send"],
  ["Weather", "没有名为 Weather 的工具。"],
  ["mcp__mail__send", "请先用 tool_search 查找它"],
])("who asks for %s is told: %s", (wanted, told) => {
  expect(describeUnknownTool(wanted, DECLARED, [...DECLARED, "mcp__mail__send"])).toContain(told);
});
