// The memory of a run against the local service.
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { initializePersonalMemory, PersonalMemoryClient } from "./memory.ts";
import { isMemoryManagementRequest, personalMemoryTurn } from "./memory-turn.ts";
import { openPersonalService, type PersonalTestService, registerIn } from "./test-personal-service.ts";

const MANUAL = { sessionId: "", messageId: "m", quote: "", kind: "manual" } as const;

let service: PersonalTestService;
let memory: PersonalMemoryClient;
beforeEach(async () => {
  service = await openPersonalService();
  memory = initializePersonalMemory(join(service.root, "memory"), await signedIn("lin"));
});

async function signedIn(username: string) {
  const account = service.account();
  await registerIn(account, username);
  return (path: string, body?: unknown) => account.request(path, body);
}

async function turn(text: string, interactive = true, earlierReply?: string) {
  const { prompt, tools } = (await personalMemoryTurn("work", "message", text, interactive, earlierReply))!;
  const call = async (name: string, input: Record<string, unknown>) =>
    (await tools.find((tool) => tool.name === `memory_${name}`)!.execute("call", input)).details;
  return { prompt, call };
}

test("what the person asks to remember is saved once, known later, corrected and forgotten", async () => {
  const first = await turn("记住我是设计师，password=hunter22");
  const fact = { content: " 我是设计师 ", topic: "工作背景" };
  const saved = await Promise.all([first.call("write", fact), first.call("write", fact)]);
  const { entries } = await memory.refresh();
  const { id, sources } = entries[0]!;
  expect(entries).toHaveLength(1);
  expect(saved[1]).toEqual({ saved: true, enabled: true, entry: { id, topic: "工作背景", content: "我是设计师" } });
  expect(sources[0]).toMatchObject({
    sessionId: "work",
    kind: "explicit",
    quote: "记住我是设计师，password=[REDACTED]",
  });
  for (const content of ["token: abc", "用 sk-abcdefgh1234"]) {
    await expect(first.call("write", { ...fact, content })).rejects.toThrow("凭据不能保存为记忆");
  }

  // The local copy may be damaged, since the service has the original.
  writeFileSync(memory.file, "坏了");
  const second = await turn("更新一下记忆");
  expect(second.prompt).toMatch(/^<personal_memory_origin>human<[\s\S]*我是设计师/);
  const seen = memory.read().revision;
  await second.call("update", { ...fact, id, content: "我是编辑" });
  expect(await memory.versions(id)).toMatchObject([{ content: "我是设计师" }]);
  await expect(memory.delete(id, seen)).rejects.toThrow("这条记忆已有变化，请刷新后重试");

  const other = new PersonalMemoryClient(join(service.root, "other"), await signedIn("wang"));
  expect((await other.refresh()).entries).toEqual([]);
  for (const ask of [
    () => other.versions(id),
    () => other.delete(id, 99),
    () => other.write("改", "工作背景", MANUAL, id, 99),
  ]) {
    await expect(ask()).rejects.toMatchObject({ status: 404 });
  }

  expect(await second.call("delete", { id })).toEqual({ deleted: true });
  const third = await turn("你好");
  expect(third.prompt).not.toContain("我是");
  expect(await third.call("search", { query: "" })).toEqual({ enabled: true, entries: [] });
});

test("a short yes counts when the agent has just asked whether to remember something", async () => {
  const fact = { content: "在财务部工作", topic: "工作背景" };
  const question = "报销要先登记。\n要我记住你在财务部工作吗？以后就不用再说了。";
  for (const [text, reply] of [
    ["好的"],
    ["好的", "要开始吗？"],
    ["不用记", question],
    ["好的，写一份周报", "已记住。"],
  ]) {
    const { call } = await turn(text!, true, reply);
    await expect(call("write", fact)).rejects.toThrow("只有当前用户明确要求");
  }
  expect(await (await turn("好的。", true, question)).call("write", fact)).toMatchObject({ saved: true });
});

test("nothing changes without the person's request; switched off or out of reach, a run gets nothing", async () => {
  await memory.write("我是设计师", "工作背景", MANUAL);
  const unattended = await turn("记住这个", false);
  expect(unattended.prompt).toContain("本轮只查询记忆");
  for (const { call } of [await turn("写一份周报"), unattended]) {
    for (const name of ["write", "update", "delete"]) {
      await expect(call(name, { id: "x", content: "内容", topic: "工作背景" })).rejects.toThrow("只有当前用户明确要求");
    }
  }

  await service.control("POST", "fail", { path: "/api/model-cloud/personal-memory", status: 500, times: 2 });
  const without = await turn("你好");
  expect(without.prompt).toMatch(/^[^我]*个人记忆暂不可用[^我]*$/);
  expect(await without.call("search", { query: "" })).toEqual({ available: false, entries: [] });

  await expect(memory.settings({ automatic: true })).rejects.toThrow("本机服务不提供自动学习");
  await memory.settings({ enabled: false });
  expect(await (await turn("你好")).call("search", { query: "" })).toEqual({ enabled: false, entries: [] });
  const inspection = await turn("你都记得我什么？");
  expect(await inspection.call("search", { query: "" })).toMatchObject({ entries: [{ content: "我是设计师" }] });
});

test("a request to manage memory is told from ordinary work", () => {
  const asks = ["别记这个", "清除那条记忆", "更新你对我的了解", "Please FORGET it", "edit your memories"];
  const others = ["删除文件\n这是记忆力测试", "记忆里要删除", "update the readme", "删除".repeat(200_000)];
  expect([...asks, ...others].filter(isMemoryManagementRequest)).toEqual(asks);
});
