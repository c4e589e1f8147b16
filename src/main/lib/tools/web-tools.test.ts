import { once } from "node:events";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { OfficialCloudAccess } from "../run/run-tool-context.ts";
import { buildWebTools, formatFetchResults } from "./web-tools.ts";

type Body = Record<string, unknown>;

let server: Server;
let web: OfficialCloudAccess;
/** What the service was asked, and which credentials were issued and released. */
let asked: { path?: string; key?: string; body: Body }[];
let credentials: { issued: string[]; released: string[] };
let answer: (response: ServerResponse, body: Body) => void;

const paid = { ok: true, request_id: "r1", price_cny: "0" };
const page = { ...paid, url: "https://a.test/", content: "正文" };
const send = (status: number, body: unknown) => (response: ServerResponse) =>
  void response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body));

beforeEach(async () => {
  asked = [];
  credentials = { issued: [], released: [] };
  answer = send(200, page);
  server = createServer(async (request: IncomingMessage, response) => {
    const body = (await json(request)) as Body;
    asked.push({ path: request.url, key: request.headers.authorization, body });
    answer(response, body);
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  web = {
    apiKey: "run-key",
    baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/api/model-cloud/v1`,
    workCredential: {
      async authorize() {
        credentials.issued.push(`key-${credentials.issued.length}`);
        return credentials.issued.at(-1)!;
      },
      release: (credential) => void credentials.released.push(credential),
    },
  };
});
afterEach(() => {
  server.closeAllConnections();
  server.close();
});

async function use(name: "WebSearch" | "WebFetch", input: Body, signal?: AbortSignal): Promise<string> {
  const tool = buildWebTools(web).find((candidate) => candidate.name === name)!;
  const [part] = (await tool.execute("call-1", input, signal)).content;
  return part?.type === "text" ? part.text : "";
}

test("a search sends what the service knows and gives the model links", async () => {
  answer = send(200, {
    ...paid,
    answer: "晴",
    extra: 1,
    results: [
      { title: "天气", url: "https://a.test", content: "x".repeat(600), score: 0.5 },
      { title: "", url: "https://b.test", content: "" },
    ],
  });
  const input = { query: " 天气 ", maxResults: 50.5, searchDepth: "deep", includeDomains: [" a.test ", ""] };
  expect(await use("WebSearch", { ...input, excludeDomains: [" "] })).toBe(
    [
      "**概要：** 晴",
      "",
      "**搜索结果：**",
      "1. [天气](https://a.test)",
      `   ${"x".repeat(500)}`,
      "   score: 0.500",
      "",
      "2. [https://b.test](https://b.test)",
      "   ",
      "",
    ].join("\n"),
  );
  expect(asked).toEqual([
    {
      path: "/api/model-cloud/v1/web/search",
      key: "Bearer key-0",
      body: {
        query: "天气",
        search_depth: "basic",
        max_results: 10,
        include_domains: ["a.test"],
        idempotency_key: expect.stringMatching(/^web-search:[0-9a-f-]{36}$/),
      },
    },
  ]);
  answer = send(200, { ...paid, answer: null, results: [] });
  expect(await use("WebSearch", { query: "😀".repeat(128), maxResults: 0 })).toBe("未找到相关结果。");
  expect(asked[1]?.body.max_results).toBe(1);
});

test("a page is cut to what the model asked for", () => {
  const format = (content: string, maxChars?: number) => formatFetchResults({ ...page, ok: true, content }, maxChars);
  expect(format("x".repeat(1001), 500)).toBe(
    `# https://a.test/\n\n${"x".repeat(1000)}\n\n[内容过长，已截断至 1000 字符。整个网页有 1001 字符，要读更多可以调大 maxChars（最多 80000）]`,
  );
  expect(format("x".repeat(20_000))).not.toContain("已截断");
  expect(format(" ")).toContain("未提取到正文内容。");
  expect(formatFetchResults({ ...page, ok: true, truncated: true })).toContain("[网页正文已由服务端截断]");
});

test.each<[string, "WebSearch" | "WebFetch", Body]>([
  ["query 必填", "WebSearch", { query: " " }],
  ["不能超过 128 个", "WebSearch", { query: "😀".repeat(129) }],
  ["无效 URL", "WebFetch", { url: "a b" }],
  ["仅支持 http/https URL", "WebFetch", { url: "ftp://a.test" }],
  ["网页 URL 不能包含用户名或密码", "WebFetch", { url: "https://lin@a.test" }],
  ["网页 URL 过长", "WebFetch", { url: `https://a.test/${"x".repeat(4096)}` }],
])("“%s” is said before anything is sent", async (message, tool, input) => {
  await expect(use(tool, input)).rejects.toThrow(message);
  expect([asked, credentials.issued]).toEqual([[], []]);
});

test.each<[number, unknown, string]>([
  [402, {}, "个人额度不足，联网搜索暂不可用。请前往账号充值后再试。"],
  [429, {}, "联网搜索请求过于频繁，请稍后再试。"],
  [403, {}, "联网搜索仅支持Velmora官方云会话，请重新登录后再试。"],
  [503, "<html>", "联网搜索服务暂时不可用，请稍后再试。"],
  [503, { detail: "还没有设置搜索服务" }, "联网搜索没有成功：还没有设置搜索服务"],
  [422, { detail: "too short" }, "联网搜索参数无效：too short（未扣费）"],
  [422, { detail: { code: "WEB_SEARCH_REJECTED" } }, "请求未被接受（未扣费）"],
  [400, { detail: { code: "WEB_SEARCH_REJECTED", message: "违规" } }, "请求未被接受：违规（未扣费）"],
  [
    500,
    { detail: { code: "WEB_SEARCH_OUTCOME_UNKNOWN" } },
    "联网搜索结果待核对，请先核对原请求结果和账单，避免重复调用。",
  ],
  [500, {}, "联网搜索失败（500）"],
  [200, { ...page, request_id: undefined }, "联网搜索返回了无法识别的结果，请先核对原请求结果和账单，避免重复调用。"],
])("status %i with %j is told in a sentence", async (status, body, message) => {
  answer = send(status, body);
  await expect(use("WebFetch", { url: "https://a.test" })).rejects.toThrow(message);
  await sleep(0);
  expect(credentials.released).toEqual(credentials.issued);
});

test("a broken connection and a stop release the credential, also one that comes later", async () => {
  answer = (response) => response.destroy();
  await expect(use("WebFetch", { url: "https://a.test" })).rejects.toThrow("联网搜索连接中断或已取消，结果待核对");

  const stopped = new AbortController();
  answer = () => stopped.abort();
  await expect(use("WebFetch", { url: "https://a.test" }, stopped.signal)).rejects.toThrow("结果待核对");
  await expect(use("WebFetch", { url: "https://a.test" }, stopped.signal)).rejects.toThrow("未发送请求");
  await sleep(0);
  expect(credentials.released).toEqual(["key-0", "key-1"]);

  let issue = (_credential: string) => {};
  web.workCredential!.authorize = () => new Promise((resolve) => (issue = resolve));
  const stop = new AbortController();
  const call = use("WebFetch", { url: "https://a.test" }, stop.signal);
  stop.abort();
  await expect(call).rejects.toThrow("联网搜索已取消，未发送请求。");
  issue("late");
  await sleep(0);
  expect(credentials.released.at(-1)).toBe("late");
});

test("the credential goes over plain HTTP only on this computer", async () => {
  for (const baseUrl of ["http://gateway.test/v1", "https://lin:x@gateway.test/v1", "gateway"]) {
    web.baseUrl = baseUrl;
    await expect(use("WebFetch", { url: "https://a.test" })).rejects.toThrow("Velmora联网搜索服务地址无效");
  }
  expect(credentials.issued).toEqual([]);
});
