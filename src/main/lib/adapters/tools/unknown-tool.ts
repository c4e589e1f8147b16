// Models sometimes call a tool by a wrong name, such as that of another program. The refusal then names the most
// similar tool that exists. And some tools can't be loaded by the search, which then tells the way that works.
import { HALTED } from "@velmora/shared/utils/tool-results.ts";
import type { ExtensionFactory } from "../../agent-loop/agent-loop.ts";

const NAMES_ELSEWHERE: Readonly<Record<string, string>> = {
  Glob: "find",
  MultiEdit: "edit",
  TodoWrite: "TaskCreate",
  todo_write: "TaskCreate",
  Task: "mcp__collaboration__delegate_agent",
  Agent: "mcp__collaboration__delegate_agent",
  apply_patch: "edit",
  apply_diff: "edit",
  CronCreate: "mcp__automation__create_automation",
  update_file: "edit",
  str_replace_editor: "edit",
  str_replace_based_edit_tool: "edit",
  replace_in_file: "edit",
  create_file: "write",
  view: "read",
  shell: "bash",
  run_terminal_cmd: "bash",
  execute_command: "bash",
  execute_bash: "bash",
  run_command: "bash",
  powershell: "bash",
  PowerShell: "bash",
  list_dir: "ls",
  list_files: "ls",
  file_search: "find",
  search_files: "grep",
  grep_search: "grep",
  codebase_search: "grep",
  BrowserType: "BrowserFill",
  browser_type: "BrowserFill",
  browser_snapshot: "BrowserObserve",
};
const NOTHING_FOUND = "No matching tools found.";
/** Model services refuse tools whose parameters have Chinese names, so such tools are never declared. */
const SEARCH_IN_SCRIPT =
  '参数为中文名等的工具不能直接载入，只能在 codemode 脚本中调用：先用 `return await api({ query: "…" })` 查找，再调用 `tools.<名称>(参数)`。';
/** Nobody should be led to these by a mistake. */
const DESTRUCTIVE = /delete|remove|clear/i;
/** The least share of letter pairs that both names must have, from 0 to 1. */
const LEAST_LIKENESS = 0.5;

export const unknownToolExtension: ExtensionFactory = (api) => {
  api.on("message_end", ({ message }) => {
    if (message.role !== "toolResult") return undefined;
    const [first] = message.content;
    if (first?.type !== "text") return undefined;
    if (first.text === NOTHING_FOUND && message.toolName === "tool_search") {
      return { message: { ...message, content: [{ type: "text", text: `${NOTHING_FOUND}\n${SEARCH_IN_SCRIPT}` }] } };
    }
    if (!message.isError || first.text !== `Tool ${message.toolName} not found`) return undefined;
    // Others of the agent loop's own tools aren't offered, and no search finds them.
    const found = api.getAllTools().filter(({ exposure }) => exposure !== "direct");
    const text = describeUnknownTool(
      message.toolName,
      api.getActiveTools(),
      found.map(({ name }) => name),
    );
    return { message: { ...message, content: [{ type: "text", text }] } };
  });
};

/** `declared` are the tools that the model can call now. It finds others with a search, or by their whole names. */
export function describeUnknownTool(wanted: string, declared: readonly string[], all: readonly string[]): string {
  if (all.includes(wanted)) return `工具 ${wanted} ${HALTED.notLoaded}，再调用。`;
  const nearest = findNearest(wanted, declared) ?? findNearest(wanted, all);
  return `没有名为 ${wanted} 的工具${nearest ? `，最接近的是 ${nearest}` : ""}。`;
}

export function findNearest(wanted: string, names: readonly string[]): string | undefined {
  const elsewhere = names.find((name) => name === NAMES_ELSEWHERE[wanted]);
  if (elsewhere) return elsewhere;
  const safe = names.filter((name) => !DESTRUCTIVE.test(name));
  const ranked = safe.map((name) => ({ name, likeness: compare(wanted, name) }));
  const best = ranked.reduce((one, other) => (other.likeness > one.likeness ? other : one), { name: "", likeness: 0 });
  return best.likeness >= LEAST_LIKENESS ? best.name : undefined;
}

/** How similar the names are. Case, separators and the name of a server in front are ignored. */
function compare(wanted: string, name: string): number {
  return Math.max(...[name, name.replace(/^mcp__.+?__/, "")].map((form) => likeness(pairsOf(wanted), pairsOf(form))));
}

function likeness(one: Set<string>, other: Set<string>): number {
  const shared = [...one].filter((pair) => other.has(pair)).length;
  return (2 * shared) / (one.size + other.size);
}

function pairsOf(name: string): Set<string> {
  const letters = `^${name.toLowerCase().replace(/[^\p{L}\d]/gu, "")}$`;
  return new Set(Array.from(letters.slice(1), (letter, index) => letters[index]! + letter));
}
