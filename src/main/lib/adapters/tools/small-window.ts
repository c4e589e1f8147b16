// Lets an agent work in a small context window, such as that of a model on an ordinary computer. Instructions and tools
// would fill most of it, and the rest would be gone after one long file.
import type { CustomToolDefinition } from "@velmora/shared/types/agent-runtime.ts";
import type { ExtensionFactory, SessionManager } from "../../agent-loop/agent-loop.ts";

/** From this size on, everything has room. */
const ROOMY_WINDOW = 65_536;

export const isSmallWindow = (contextWindow: number): boolean => contextWindow < ROOMY_WINDOW;

/** The tools that are found by a search there. The description has the words by which agents look for them. */
const FOUND_BY_SEARCH: readonly [RegExp, name: string, description: string][] = [
  [/^Browser/, "browser", "浏览器 打开网页 网站 点击 填写 登录 截图 browser web page website open click fill"],
  [/^Computer/, "computer", "电脑操作 桌面 应用 窗口 鼠标 键盘 desktop app window mouse keyboard"],
  [/^mcp__collaboration__/, "collaboration", "委派 协作 子会话 子任务 专员 技能库 delegate agent specialist skill"],
  [/^mcp__workflow__/, "workflow", "工作流 批量 流程 workflow"],
  [/^mcp__automation__/, "automation", "定时任务 提醒 每天 每周 schedule reminder task"],
  [/^mcp__velmora_image__/, "image", "生成图片 画图 插图 海报 generate image picture draw"],
  [/^mcp__velmora_video__/, "video", "生成视频 短片 generate video"],
];

export const SMALL_WINDOW_GUIDANCE =
  "为了节省上下文，浏览器、电脑操作、协作委派、工作流、定时任务、生成图片和视频的工具没有列出。需要时先用 tool_search 按用途查找（例如“浏览器 打开网页”），找到后直接调用。上文提到的这些工具也是如此。";

export function deferTools(tools: readonly CustomToolDefinition[] = []): CustomToolDefinition[] {
  return tools.map((tool) => {
    const [, name, description] = FOUND_BY_SEARCH.find(([pattern]) => pattern.test(tool.name)) ?? [];
    return name ? { ...tool, exposure: "deferred", namespace: { name, description } } : tool;
  });
}

const deferredNames = (tools: readonly CustomToolDefinition[]) =>
  new Set(tools.filter(({ exposure }) => exposure === "deferred").map(({ name }) => name));

/**
 * Those of the deferred tools that the conversation has found or used since what its last summary covers. Otherwise
 * they would add up until the window has no room for an answer, and no summary would help.
 */
export function usedTools(
  manager: Pick<SessionManager, "getBranch">,
  tools: readonly CustomToolDefinition[],
): string[] {
  const deferred = deferredNames(tools);
  const branch = manager.getBranch();
  const summary = branch.findLast(({ type }) => type === "compaction");
  const kept = summary?.type === "compaction" ? branch.findIndex(({ id }) => id === summary.firstKeptEntryId) : 0;
  const used = branch.slice(Math.max(kept, 0)).flatMap((entry) => {
    if (entry.type !== "message") return [];
    const { message } = entry;
    if (message.role === "assistant") {
      return message.content.flatMap((block) => (block.type === "toolCall" ? [block.name] : []));
    }
    if (message.role !== "toolResult" || message.toolName !== "tool_search") return [];
    return (message.details as { loaded?: string[] } | undefined)?.loaded ?? [];
  });
  return used.filter((name) => deferred.has(name));
}

/** After a summary, takes back the tools that only the summarised part has used. A new search, or a call, brings them back. */
export function toolRoomExtension(tools: readonly CustomToolDefinition[]): ExtensionFactory {
  const deferred = deferredNames(tools);
  return (api) => {
    api.on("session_compact", (_event, { sessionManager }) => {
      const used = usedTools(sessionManager, tools);
      api.setActiveTools(api.getActiveTools().filter((name) => !deferred.has(name) || used.includes(name)));
    });
  };
}
