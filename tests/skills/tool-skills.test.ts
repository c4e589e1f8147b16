// Tests the skills that create and test tools: HTTP tools for chats, MCP servers, and tests of web pages.
import { once } from "node:events";
import { mkdtempSync, readFileSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { afterAll, expect, test } from "vitest";
import { createSkillShell, RESOURCES } from "./skill-shell.ts";

const { project, runSkill, remove } = createSkillShell();

const server = createServer(async (request, response) => {
  const { url, headers } = request;
  if (url === "/") {
    response.setHeader("Content-Type", "text/html; charset=utf-8");
    response.end(`<button onclick="this.after('已保存'); fetch('/missing').then(() => this.remove())">保存</button>`);
  } else if (url?.startsWith("/orders")) {
    response.setHeader("Content-Type", "application/json");
    response.end(JSON.stringify({ data: { url, key: headers.authorization, body: JSON.parse(await text(request)) } }));
  } else response.writeHead(404).end();
}).listen(0, "127.0.0.1");
await once(server, "listening");
const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

afterAll(() => {
  server.close();
  remove();
});

const TOOL = {
  id: "orders",
  name: "查订单",
  description: "查询订单",
  params: [
    { name: "query", type: "string", description: "客户", required: true },
    { name: "limit", type: "number", description: "条数", required: false },
  ],
  httpConfig: {
    urlTemplate: `${origin}/orders?q={{query}}`,
    method: "POST",
    headers: { Authorization: "the-key" },
    bodyTemplate: '{"q": "{{query}}", "limit": {{limit}}}',
    resultPath: "data",
  },
};

function accountWith(stored: string) {
  const VELMORA_HOME = mkdtempSync(join(project, "账户 "));
  const file = join(VELMORA_HOME, "chat-tools.json");
  writeFileSync(file, stored);
  const tools = (args: string, tool?: object) => runSkill("tool-builder", args, JSON.stringify(tool), { VELMORA_HOME });
  return { file, tools, read: () => readFileSync(file, "utf8") };
}

test("a tool is added, tested and removed, and the rest of the file doesn't change", async () => {
  const before = {
    toolStates: { other: { enabled: false } },
    toolCredentials: { other: { key: "sealed" } },
    customTools: [{ id: "other", name: "别的", description: "", params: [] }],
    newer: 1,
  };
  const { file, tools, read } = accountWith(JSON.stringify(before));
  expect((await tools("add -", TOOL)).failed).toBe(false);
  expect(JSON.parse(read())).toMatchObject({
    toolStates: { orders: { enabled: true } },
    customTools: [{ id: "other" }, TOOL],
  });
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect((await tools("add -", TOOL)).output).toContain("--overwrite");
  const { output: list } = await tools("list");
  expect([list.includes("orders(query, limit)"), list.includes("the-key")]).toEqual([true, false]);

  // An argument is always treated as a single value, whatever it contains.
  const { output } = await tools(`try orders --args '{"query": "a\\"&b", "limit": "1, \\"all\\": 1"}'`);
  expect(JSON.parse(output)).toEqual({
    url: "/orders?q=a%22%26b",
    key: "the-key",
    body: { q: 'a"&b', limit: '1, "all": 1' },
  });

  await tools("remove orders");
  expect(JSON.parse(read())).toEqual(before);
});

test.each([
  ['{"customTools": [', TOOL, "已损坏"],
  ['{"customTools": {}}', TOOL, "已损坏"],
  ["{}", { ...TOOL, id: "web_search" }, "属于内置工具"],
  ["{}", { ...TOOL, params: [] }, "{{query}} 不是 params 里的参数"],
  ["{}", { ...TOOL, httpConfig: { ...TOOL.httpConfig, urlTemplate: "https://{{query}}/" } }, "主机名里不能有参数"],
])("a tool isn't added to %s, case %#", async (stored, tool, message) => {
  const { tools, read } = accountWith(stored);
  expect(await tools("add -", tool)).toEqual({ failed: true, output: expect.stringContaining(message) });
  expect(read()).toBe(stored);
});

test("the example MCP server responds, a log in the protocol's stream is detected, and a server's own error is told", async () => {
  const example = '"$VELMORA_NODE" "$SKILL/scripts/mcp-builder.mjs" example';
  const call = await runSkill("mcp-builder", `try --call get_stock --args '{"sku": "A-100"}' -- ${example}`);
  expect(call).toEqual({ failed: false, output: expect.stringContaining("机械键盘") });
  const noisy = await runSkill("mcp-builder", `try -- bash -c 'echo started; echo "{ port: 80 }"; exec ${example}'`);
  expect(noisy).toEqual({
    failed: true,
    output: expect.stringMatching(/混进了日志：started.*\n.*混进了日志：{ port: 80 }/),
  });
  const refusal = `{"jsonrpc":"2.0","id":0,"error":{"code":-32603,"message":"no key"}}`;
  const refusing = await runSkill("mcp-builder", `try -- bash -c 'read line; echo "$0"; read line' '${refusal}'`);
  expect(refusing).toEqual({ failed: true, output: expect.stringContaining("no key") });
});

test("a web page is tested with the Playwright version of the project", async () => {
  expect((await runSkill("webapp-testing", `run ${origin}`)).output).toContain("npm install -D playwright");
  symlinkSync(join(RESOURCES, "../node_modules"), join(project, "node_modules"));
  const steps = [
    { op: "click", target: "role=button[name='保存']" },
    { op: "see", target: "text=已保存" },
    { op: "gone", target: "role=button" },
  ];
  const { output } = await runSkill("webapp-testing", `run ${origin} --steps -`, JSON.stringify(steps));
  expect(output).toMatch(/^发现 1 个问题：\n- HTTP 404：.*\/missing[\s\S]*已保存/);
});
