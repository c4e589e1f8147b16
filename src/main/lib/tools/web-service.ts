// Searches the web and reads pages through the personal service. Each call is one paid request, which is never repeated
// here. Errors say whether it was sent, and whether the person should check what came of it.
import { randomUUID } from "node:crypto";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { parseJson } from "@velmora/shared/utils/parse-json.ts";
import { keepsCredentials } from "@velmora/shared/utils/service-address.ts";
import * as z from "zod";
import type { OfficialCloudAccess } from "../run/run-tool-context.ts";
import { untilAborted } from "../run/until-aborted.ts";

/** The limit for a whole call, including the request for a credential. */
const CALL_LIMIT_MS = 60_000;
const MAX_QUERY_LENGTH = 128;
const MAX_RESULTS = 10;
const DEFAULT_RESULTS = 5;
const MAX_GUIDANCE_LENGTH = 400;
const MAX_ADDRESS_LENGTH = 4096;

/** The price of a call depends on it. */
export type WebDepth = "basic" | "advanced";

export interface WebSearchOptions {
  query: string;
  maxResults?: number;
  searchDepth?: WebDepth;
  includeDomains?: readonly string[];
  excludeDomains?: readonly string[];
  signal?: AbortSignal;
}

export interface WebFetchOptions {
  url: string;
  prompt?: string;
  extractDepth?: WebDepth;
  signal?: AbortSignal;
}

const replyFields = { ok: z.literal(true), request_id: z.string(), price_cny: z.string() };

const searchReplySchema = z.object({
  ...replyFields,
  answer: z.string().nullish(),
  results: z.array(z.object({ title: z.string(), url: z.string(), content: z.string(), score: z.number().optional() })),
});

const extractReplySchema = z.object({
  ...replyFields,
  url: z.string(),
  content: z.string(),
  truncated: z.boolean().optional(),
});

export type WebSearchReply = z.output<typeof searchReplySchema>;
export type WebExtractReply = z.output<typeof extractReplySchema>;

export async function searchWeb(web: OfficialCloudAccess, options: WebSearchOptions): Promise<WebSearchReply> {
  const query = options.query.trim();
  if (!query) throw new Error("query 不能为空");
  if ([...query].length > MAX_QUERY_LENGTH) {
    throw new Error("搜索关键词不能超过 128 个 Unicode 字符，请缩短关键词（未发送请求）。");
  }
  const body = {
    query,
    search_depth: options.searchDepth ?? "basic",
    max_results: clampInteger(options.maxResults, 1, MAX_RESULTS, DEFAULT_RESULTS),
    include_domains: domainList(options.includeDomains),
    exclude_domains: domainList(options.excludeDomains),
    idempotency_key: `web-search:${randomUUID()}`,
  };
  return call(web, "search", body, searchReplySchema, options.signal);
}

export async function fetchWebPage(web: OfficialCloudAccess, options: WebFetchOptions): Promise<WebExtractReply> {
  const guidance = [...(options.prompt?.trim() ?? "")].slice(0, MAX_GUIDANCE_LENGTH).join("");
  const body = {
    url: checkPageAddress(options.url.trim()),
    prompt: guidance || undefined,
    extract_depth: options.extractDepth ?? "basic",
    idempotency_key: `web-fetch:${randomUUID()}`,
  };
  return call(web, "extract", body, extractReplySchema, options.signal);
}

export function clampInteger(value: number | undefined, min: number, max: number, fallback: number): number {
  return Number.isFinite(value) ? Math.min(max, Math.max(min, Math.trunc(value!))) : fallback;
}

function domainList(domains: readonly string[] = []): string[] | undefined {
  const named = domains.map((domain) => domain.trim()).filter(Boolean);
  return named.length > 0 ? named : undefined;
}

function checkPageAddress(address: string): string {
  if (!address) throw new Error("url 不能为空");
  const url = URL.parse(address);
  if (!url) throw new Error("无效 URL");
  if (url.protocol !== "http:" && url.protocol !== "https:") throw new Error("仅支持 http/https URL");
  if (url.username || url.password) throw new Error("网页 URL 不能包含用户名或密码");
  if (address.length > MAX_ADDRESS_LENGTH) throw new Error("网页 URL 过长");
  return url.href;
}

// --- One paid request ------------------------------------------------------------------------------------------------

const NOT_SENT = "联网搜索已取消，未发送请求。";
const BROKEN_OFF = "联网搜索连接中断或已取消，结果待核对；请先核对原请求结果和账单，避免重复调用。";
const NOT_UNDERSTOOD = "联网搜索返回了无法识别的结果，请先核对原请求结果和账单，避免重复调用。";

async function call<Schema extends z.ZodType>(
  web: OfficialCloudAccess,
  endpoint: "search" | "extract",
  body: object,
  replySchema: Schema,
  stop?: AbortSignal,
): Promise<z.output<Schema>> {
  const address = endpointAddress(web.baseUrl, endpoint);
  const limit = AbortSignal.timeout(CALL_LIMIT_MS);
  const signal = stop ? AbortSignal.any([stop, limit]) : limit;
  if (signal.aborted) throw new Error(NOT_SENT);

  const { workCredential } = web;
  const issued = workCredential?.authorize();
  try {
    const credential = issued ? await untilAborted(issued, signal, () => new Error(NOT_SENT)) : web.apiKey;
    if (signal.aborted) throw new Error(NOT_SENT);
    const { status, text } = await post(address, credential, body, signal);
    const reply = parseJson(text);
    if (status < 200 || status > 299) throw new Error(describeRefusal(status, reply));
    const checked = replySchema.safeParse(reply);
    if (!checked.success) throw new Error(NOT_UNDERSTOOD, { cause: checked.error });
    return checked.data;
  } finally {
    // Also releases a credential that arrives after the call has ended. If that fails, it expires by itself.
    issued?.then((credential) => workCredential?.release(credential)).catch(() => {});
  }
}

/**
 * "…/v1" becomes "…/v1/web/search". Must be encrypted unless it is on this computer, because the credential is sent to
 * it.
 */
function endpointAddress(baseUrl: string, endpoint: string): string {
  const url = URL.parse(baseUrl);
  if (!url || !keepsCredentials(url) || url.username || url.password) throw new Error("Velmora联网搜索服务地址无效");
  const parent = url.pathname.replace(/\/v1\/?$/, "").replace(/\/$/, "");
  return `${url.origin}${parent}/v1/web/${endpoint}`;
}

async function post(address: string, credential: string, body: object, signal: AbortSignal) {
  try {
    const response = await fetch(address, {
      method: "POST",
      headers: { Authorization: `Bearer ${credential}`, "Content-Type": "application/json" },
      body: JSON.stringify(body),
      signal,
    });
    return { status: response.status, text: await response.text() };
  } catch (error) {
    throw new Error(BROKEN_OFF, { cause: error });
  }
}

const REFUSALS: Readonly<Record<number, string>> = {
  402: "个人额度不足，联网搜索暂不可用。请前往账号充值后再试。",
  429: "联网搜索请求过于频繁，请稍后再试。",
  401: "联网搜索仅支持Velmora官方云会话，请重新登录后再试。",
  403: "联网搜索仅支持Velmora官方云会话，请重新登录后再试。",
  503: "联网搜索服务暂时不可用，请稍后再试。",
  409: "该次联网搜索请求已提交，请先核对原请求结果和账单，避免重复调用。",
};

function describeRefusal(status: number, reply: unknown): string {
  const detail = isRecord(reply) ? reply.detail : undefined;
  // The service's own text, which says what is missing, such as a search server.
  if (status === 503 && typeof detail === "string" && detail) return `联网搜索没有成功：${detail}`;
  const known = REFUSALS[status];
  if (known) return known;
  if (status === 422 && typeof detail === "string") return `联网搜索参数无效：${detail}（未扣费）`;
  const { code, message } = isRecord(detail) ? detail : {};
  if (code === "WEB_SEARCH_REJECTED") {
    return `请求未被接受${typeof message === "string" && message ? `：${message}` : ""}（未扣费）`;
  }
  if (code === "WEB_SEARCH_OUTCOME_UNKNOWN") return "联网搜索结果待核对，请先核对原请求结果和账单，避免重复调用。";
  return `联网搜索失败（${status}）`;
}
