// The agent's tools for searching the web and reading pages.
import type { CustomToolDefinition } from "@velmora/shared/types/agent-runtime.ts";
import { headOf } from "@velmora/shared/utils/cut-text.ts";
import { createTextToolResult } from "../adapters/tools/tool-results.ts";
import { Type } from "../run/parameter-types.ts";
import type { OfficialCloudAccess } from "../run/run-tool-context.ts";
import {
  clampInteger,
  fetchWebPage,
  searchWeb,
  type WebDepth,
  type WebExtractReply,
  type WebSearchReply,
} from "./web-service.ts";

const SNIPPET_LENGTH = 500;
const PAGE_LENGTH = { min: 1000, max: 80_000, default: 20_000 };

const depth = (description: string) => Type.Optional(Type.Enum(["basic", "advanced"], { type: "string", description }));
const optionalText = (description: string) => Type.Optional(Type.String({ description }));
const optionalNumber = (description: string) => Type.Optional(Type.Number({ description }));

export function buildWebTools(web: OfficialCloudAccess): CustomToolDefinition[] {
  return [
    {
      name: "WebSearch",
      label: "搜索网页",
      description:
        "Search the web for up-to-date information through the Velmora hosted search service. Use for current events, recent data, facts that may be stale, or when the user explicitly asks to search.",
      promptSnippet: "WebSearch: search the web for current information and cite source URLs in the final answer.",
      parameters: Type.Object({
        query: Type.String({
          description:
            "Search query: 1–128 Unicode characters, including any domain operators added by the service. Keep it concise and avoid including private local file contents, API keys, tokens, or secrets.",
        }),
        maxResults: optionalNumber("Maximum number of results to return. Default 5, max 10."),
        searchDepth: depth(
          "basic (default) or advanced. Both search the same way; advanced does not promise better recall.",
        ),
        includeDomains: domains("Optional allowlist of domains.", "Domain to include, for example example.com."),
        excludeDomains: domains("Optional blocklist of domains.", "Domain to exclude, for example example.com."),
      }),
      async execute(_id, input, signal) {
        const reply = await searchWeb(web, {
          query: requireText(input.query, "query"),
          maxResults: toNumber(input.maxResults),
          searchDepth: toDepth(input.searchDepth),
          includeDomains: toTexts(input.includeDomains),
          excludeDomains: toTexts(input.excludeDomains),
          signal,
        });
        return createTextToolResult(formatSearchResults(reply), reply);
      },
    },
    {
      name: "WebFetch",
      label: "抓取网页",
      description:
        "Fetch and extract readable Markdown content from a URL through the Velmora hosted search service. Use after WebSearch or when the user gives a URL and asks to inspect page content. For interactive or logged-in pages use the Browser tools instead.",
      promptSnippet: "WebFetch: fetch readable webpage content by URL. Use it to inspect source pages and cite URLs.",
      parameters: Type.Object({
        url: Type.String({ description: "HTTP/HTTPS URL to fetch; must not contain a username or password." }),
        prompt: optionalText("Deprecated and ignored: the whole readable page is returned."),
        extractDepth: depth("basic (default) or advanced. Both fetch the same way."),
        maxChars: optionalNumber("Maximum characters returned to the model. Default 20000, at most 80000."),
      }),
      async execute(_id, input, signal) {
        const reply = await fetchWebPage(web, {
          url: requireText(input.url, "url"),
          prompt: typeof input.prompt === "string" ? input.prompt : undefined,
          extractDepth: toDepth(input.extractDepth),
          signal,
        });
        return createTextToolResult(formatFetchResults(reply, toNumber(input.maxChars)), reply);
      },
    },
  ];
}

// --- Arguments: models don't always keep to the schema ---------------------------------------------------------------

function domains(description: string, item: string) {
  return Type.Optional(Type.Array(Type.String({ description: item }), { description }));
}

function requireText(value: unknown, name: string): string {
  const text = typeof value === "string" ? value.trim() : "";
  if (!text) throw new Error(`${name} 必填`);
  return text;
}

const toNumber = (value: unknown) => (typeof value === "number" ? value : undefined);
const toDepth = (value: unknown): WebDepth | undefined =>
  value === "basic" || value === "advanced" ? value : undefined;
const toTexts = (value: unknown) => (Array.isArray(value) ? value.map(String) : undefined);

// --- What the model reads --------------------------------------------------------------------------------------------

export function formatSearchResults({ answer, results }: WebSearchReply): string {
  const entries = results.flatMap(({ title, url, content, score }, index) => [
    `${index + 1}. [${title || url}](${url})`,
    `   ${headOf(content, SNIPPET_LENGTH)}`,
    ...(score === undefined ? [] : [`   score: ${score.toFixed(3)}`]),
    "",
  ]);
  return [
    ...(answer ? [`**概要：** ${answer}`, ""] : []),
    ...(results.length > 0 ? ["**搜索结果：**", ...entries] : ["未找到相关结果。"]),
  ].join("\n");
}

export function formatFetchResults({ url, content, truncated }: WebExtractReply, maxChars?: number): string {
  const limit = clampInteger(maxChars, PAGE_LENGTH.min, PAGE_LENGTH.max, PAGE_LENGTH.default);
  const text = content.trim();
  if (!text) return `# ${url}\n\n未提取到正文内容。`;
  return [
    `# ${url}`,
    headOf(text, limit),
    ...(text.length > limit ? [describeCut(text.length, limit, truncated)] : []),
    ...(truncated ? ["[网页正文已由服务端截断]"] : []),
  ].join("\n\n");
}

function describeCut(length: number, limit: number, isLonger = false): string {
  const more =
    limit < PAGE_LENGTH.max
      ? `，要读更多可以调大 maxChars（最多 ${PAGE_LENGTH.max}）`
      : `，maxChars 最多 ${PAGE_LENGTH.max}`;
  return `[内容过长，已截断至 ${limit} 字符。整个网页${isLonger ? "超过" : "有"} ${length} 字符${more}]`;
}
