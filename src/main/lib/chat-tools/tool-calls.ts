// Runs the tools that a chat's model has called. If a tool fails, the model gets the error as its result, and the reply
// goes on.
import type { ChatToolActivity, ChatToolMeta } from "@velmora/shared/types/chat.ts";
import type { ChatToolResult, ProviderToolCall } from "@velmora/shared/types/provider-adapter.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { searchWeb } from "../tools/web-service.ts";
import { formatSearchResults } from "../tools/web-tools.ts";
import { AGENT_RECOMMEND, WEB_SEARCH } from "./builtin-tools.ts";
import { executeHttpRequest } from "./http-request.ts";
import { getChatToolsConfig } from "./tool-settings.ts";

export interface ToolCallContext {
  /** Only present with official models. */
  officialCloud?: { baseUrl: string; getApiKey(): Promise<string> };
  onResult(activity: ChatToolActivity): void;
}

type Arguments = ProviderToolCall["arguments"];
type Outcome = Omit<ChatToolResult, "toolCallId">;

const failure = (content: string): Outcome => ({ content, isError: true });
const isFilled = (value: unknown): value is string => typeof value === "string" && value !== "";

/** Runs the calls one after another, in the model's order. */
export async function executeToolCalls(
  calls: readonly ProviderToolCall[],
  context: ToolCallContext,
): Promise<ChatToolResult[]> {
  const results: ChatToolResult[] = [];
  for (const { id: toolCallId, name: toolName, arguments: input } of calls) {
    const { content, ...mark } = await executeTool(toolName, input, context);
    results.push({ toolCallId, content, ...mark });
    context.onResult({ type: "result", toolCallId, toolName, result: content, ...mark, input });
  }
  return results;
}

async function executeTool(name: string, args: Arguments, { officialCloud }: ToolCallContext): Promise<Outcome> {
  if (name === WEB_SEARCH.definition.name) return executeWebSearchTool(args, officialCloud);
  if (name === AGENT_RECOMMEND.definition.name) return executeAgentRecommendTool(args);
  const custom = getChatToolsConfig().customTools.find(({ id }) => id === name);
  if (custom) return executeHttpTool(args, custom);
  console.warn(`[Chat 工具] 未知工具: ${name}`);
  return failure(`未知工具: ${name}`);
}

async function executeWebSearchTool({ query }: Arguments, cloud: ToolCallContext["officialCloud"]): Promise<Outcome> {
  if (!cloud) return failure("联网搜索仅支持Velmora官方云会话");
  if (!isFilled(query)) return failure("搜索参数缺失: query");
  try {
    const reply = await searchWeb({ baseUrl: cloud.baseUrl, apiKey: await cloud.getApiKey() }, { query });
    return { content: formatSearchResults(reply) };
  } catch (error) {
    console.error("[Chat 工具] 联网搜索失败:", error);
    return failure(`Search failed: ${errorMessage(error)}`);
  }
}

/** The page recognises this result, and offers to continue in a new session. */
function executeAgentRecommendTool({ reason, suggestedPrompt }: Arguments): Outcome {
  if (!isFilled(reason) || !isFilled(suggestedPrompt)) return failure("参数缺失: reason 和 suggestedPrompt 均为必填");
  return { content: JSON.stringify({ type: "agent_recommendation", reason, suggestedPrompt }) };
}

async function executeHttpTool(args: Arguments, { id, httpConfig }: ChatToolMeta): Promise<Outcome> {
  if (!httpConfig) return failure(`工具 ${id} 缺少 HTTP 配置`);
  try {
    const result = await executeHttpRequest(args, httpConfig);
    return { content: typeof result === "string" ? result : JSON.stringify(result, null, 2) };
  } catch (error) {
    // Only the first part is logged, since the rest may contain the address or a header, and with them keys.
    console.error(`[Chat 工具] HTTP 请求失败 (${id}):`, errorMessage(error).split(":", 1)[0]);
    return failure(`HTTP 请求失败: ${errorMessage(error)}`);
  }
}
