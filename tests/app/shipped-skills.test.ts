// Tests the skills that are part of the program and the command-line tool in the whole program.
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type {} from "../../pages/globals.d.ts";
import { RESOURCES } from "../skills/skill-shell.ts";
import { createGate } from "./gate.ts";
import { launchApp, signIn } from "./index.ts";

test("a run can use each skill for which it has the tools, and in plan mode it can read a session that is still running", async () => {
  await using app = await launchApp();
  await signIn(app);
  const [shipped = [], curated = []] = ["default-skills", "curated-skills"].map((kind) =>
    readdirSync(join(RESOURCES, kind)),
  );
  const { channelId, first, second } = await app.page.evaluate(async (curated) => {
    for (const skill of curated) await pageBridge.agentMarket.installMarketSkill(skill);
    const { id } = (await pageBridge.listChannels()).find(({ models }) => models[0]?.id === "scripted-anthropic")!;
    const [workspace] = await pageBridge.listAgentWorkspaces();
    const create = async (title: string) => (await pageBridge.createAgentSession(title, id, workspace!.id)).id;
    return { channelId: id, first: await create("盘点"), second: await create("回顾") };
  }, curated);
  const send = (input: Pick<Parameters<typeof pageBridge.sendAgentMessage>[0], "sessionId" | "userMessage">) =>
    app.page.evaluate((input) => pageBridge.sendAgentMessage(input), {
      channelId,
      modelId: "scripted-anthropic",
      ...input,
    });

  const args = [join(RESOURCES, "curated-skills/mcp-builder/scripts/mcp-builder.mjs"), "example"];
  const server = { type: "stdio", command: process.execPath, args, enabled: true } as const;
  expect(await app.page.evaluate((entry) => pageBridge.testMcpServer("stock", entry), server)).toMatchObject({
    success: true,
  });

  const gate = createGate(app);
  const commands = [
    `info ${first}`,
    `outline ${first}`,
    `search ${first} "rm 旧表"`,
    `export ${first} --tail 1`,
    "list > a.txt",
  ];
  const tools = commands.map((command) => ({ name: "bash", args: { command: `"$VELMORA_CLI" session ${command}` } }));
  await app.service.script({ tools: gate.tools }, { tools }, { text: "读完了" }, { text: "盘点完了" });
  const running = send({ sessionId: first, userMessage: "先 rm 旧表，再盘点仓库" });
  await expect.poll(() => app.service.toldToModel()).toContain("再盘点仓库");

  const reference = { mentionedSessionIds: [first], permissionModeOverride: "plan" };
  await send({ sessionId: second, userMessage: "那边在做什么", ...reference });
  const told = await app.service.toldToModel();
  gate.open();
  await running;

  const withheld = [...shipped, ...curated].filter((skill) => !told.includes(`/${skill}/SKILL.md`));
  expect(withheld).toEqual(["computer-routines"]);
  expect(told).toMatch(/<referenced_sessions>[^<]*session-cleaner/);
  expect(told).toMatch(/1\. （[\d :-]+）先 rm 旧表/);
  for (const part of ["标题：盘点", "1. 用户：先 rm 旧表", "## 第 1 轮", "计划模式下只能运行只读命令"])
    expect(told).toContain(part);
});
