// Tests what small models and their servers do wrong, in sessions and chats. What a model has meant is done. If nothing
// was done, nobody reads that it was.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { ModelStep } from "../../services/local/models/model-server.ts";
import { createConversation } from "../../src/main/lib/chat/conversation-index.ts";
import { WORKSPACE } from "../../src/main/lib/orchestrator/test-agent-services.ts";
import { openWorldOfOwnModels } from "./own-models.ts";

const MODEL = "small-model";
const written = (name: string, args: object) =>
  `<tool_call>\n${JSON.stringify({ name, arguments: args })}\n</tool_call>`;
const call = (name: string, args: object): ModelStep => ({ tools: [{ name, args }] });
const refused = (status: number, error: string): ModelStep => ({ status, body: { error } });
const times = (count: number, step: ModelStep) => Array.from({ length: count }, () => step);

/** Must be searched for, and wants a list. */
const SHOP = {
  name: "mcp__shop__order",
  label: "order",
  description: "Orders things.",
  exposure: "deferred" as const,
  parameters: {
    type: "object",
    properties: { names: { type: "array", items: { type: "string" } } },
    required: ["names"],
  },
  execute: async (_id: string, { names }: Record<string, unknown>) => ({
    content: [{ type: "text" as const, text: `ordered ${(names as string[]).join(" and ")}` }],
  }),
};

test("what a weak model has meant is done, and what it hasn't done isn't told as done", {
  timeout: 120_000,
}, async () => {
  for (const method of ["log", "warn", "error"] as const) vi.spyOn(console, method).mockImplementation(() => {});
  const { world, servers, choose, chat, close } = await openWorldOfOwnModels([
    { family: "local", protocol: "openai", model: MODEL },
  ]);
  using _removed = world;
  const server = servers[0]!;
  const { tools } = world.services;
  const buildTools = tools.buildPiBuiltinTools;
  tools.buildPiBuiltinTools = async (context) => {
    const built = await buildTools(context);
    return { ...built, tools: [...built.tools, SHOP] };
  };
  const folder = join(
    world.sessions.resolveAgentCwd(WORKSPACE, world.newSession({ workspaceId: WORKSPACE.id }))!,
    "..",
  );
  const touch = (name: string) => ({ command: `touch ${join(folder, name)}` });

  const rows: [what: string, steps: ModelStep[], end: string | RegExp, made?: string][] = [
    [
      "a call as a text",
      [{ text: `好的。\n${written("bash", touch("a"))}` }, { text: "Done." }],
      "assistant: Done.",
      "a",
    ],
    [
      "a record in a block",
      [{ text: `\`\`\`json\n${JSON.stringify({ name: "Bash", arguments: touch("b") })}\n\`\`\`` }, { text: "Done." }],
      "assistant: Done.",
      "b",
    ],
    ["a name with a prefix", [call("functions.bash", touch("c")), { text: "Done." }], "assistant: Done.", "c"],
    [
      "a tool that wasn't searched for",
      [call(SHOP.name, { names: '["tea", "milk"]' }), { text: "Done." }],
      "assistant: Done.",
    ],
    [
      "a tool that isn't offered",
      [call("PowerShell", { command: "New-Item e" }), { text: "Done." }],
      "assistant: Done.",
    ],
    [
      "a call that is mended",
      [{ text: written("fly", {}) }, { text: written("bash", touch("d")) }, { text: "Done." }],
      "assistant: Done.",
      "d",
    ],
    ["a call that never fits", times(2, { text: written("fly", {}) }), /模型没能调用工具|模型把工具调用写成了文字/],
    ["thoughts alone", times(3, { thinking: "Hm." }), /空响应|空内容/],
    ["thoughts alone, as a text", times(3, { text: "<think>Hm." }), /空响应|空内容/],
    ["thoughts without a beginning", [{ text: ["Hm.\n", "</think>\n\n", "Hello."] }], "assistant: thinkingHello."],
    ["a circle", times(7, call("ls", { path: folder })), /连续 6 次用同样的参数调用 ls/],
    [
      "half of the question",
      [{ text: "Hello!", usage: { input: 4096 } }],
      /只读了 4096 个 token.*OLLAMA_CONTEXT_LENGTH/,
    ],
    [
      "a window that is too small",
      [refused(400, "tokens to keep from the initial prompt is greater than the context length")],
      /放不下第一条消息.*Context Length/,
    ],
    [
      "too little memory",
      [refused(500, "model requires more system memory (8.4 GiB) than is available (5.6 GiB)")],
      /内存不够运行/,
    ],
  ];
  const drain = async () => {
    while (server.pending() > 0) {
      await fetch(`${server.url}/v1/chat/completions`, { method: "POST", body: '{"messages":[]}' });
    }
  };
  for (const [what, steps, end, made] of rows) {
    const asked = server.requests.length;
    server.push(...steps);
    const id = world.newSession({ workspaceId: WORKSPACE.id });
    await world.send(id, "do it", choose(MODEL));
    const last = world.transcript(id).findLast((line) => !line.startsWith("result"));
    const errors = world.sessions
      .getAgentSessionSDKMessages(id)
      .flatMap((line) => ("_errorCode" in line && line._errorCode) || []);
    expect.soft(errors, what).not.toContain("prompt_too_long");
    if (typeof end === "string") expect.soft(last, what).toBe(end);
    else expect.soft(last, what).toMatch(end);
    if (made) expect.soft(existsSync(join(folder, made)), what).toBe(true);
    if (what.includes("searched"))
      expect.soft(JSON.stringify(server.requests.at(-1)!.body)).toContain("ordered tea and milk");
    if (what.includes("offered"))
      expect.soft(server.requests.at(-1)!.body.messages.at(-1).content).toContain("没有名为 PowerShell 的工具");
    if (what === "a circle") expect.soft(server.requests.length - asked, what).toBe(6);
    expect
      .soft(
        server.requests.slice(asked).flatMap(({ refusal }) => refusal ?? []),
        what,
      )
      .toEqual([]);
    await drain();
  }

  const search = written("web_search", { query: "news" });
  const chats: [what: string, steps: ModelStep[], end: string | RegExp][] = [
    ["a call as a text", [{ text: ["好的。\n", search] }, { text: "Found." }], "好的。\n\nFound."],
    ["a call that never fits", times(2, { text: written("fly", {}) }), /模型把工具调用写成了文字/],
    ["thoughts alone", [{ text: "<think>Hm." }], /没有收到模型回复/],
    ["thoughts alone after a search", [{ text: search }, ...times(2, { thinking: "Hm." })], /没有收到模型回复/],
    ["thoughts without a beginning", [{ text: ["Hm.\n", "</think>\n\n", "Hello."] }], "Hello."],
    ["a circle", times(7, call("web_search", { query: "news" })), /连续 6 次用同样的参数调用 web_search/],
  ];
  for (const [what, steps, end] of chats) {
    server.push(...steps);
    const reply = await chat("do it", MODEL);
    expect
      .soft(reply?.error ?? reply?.content, `chat, ${what}`)
      .toEqual(typeof end === "string" ? end : expect.stringMatching(end));
    await drain();
  }

  const conversation = createConversation().id;
  server.push({ text: "<think>Hm.</think>Hello." }, { text: "Again." });
  await chat("Hi", MODEL, conversation);
  await chat("And?", MODEL, conversation);
  expect(server.requests.at(-1)!.body.messages).toContainEqual({
    role: "assistant",
    content: "<think>Hm.</think>Hello.",
  });
  await close();
});
