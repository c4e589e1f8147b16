// Tests a reply with all kinds of content in the running program. It mentions files of a workspace, which can be
// opened.
import { globSync, mkdirSync, mkdtempSync, realpathSync, renameSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import iconv from "iconv-lite";
import { afterAll, beforeAll, expect, it } from "vitest";
import { type App, launchApp, signIn } from "./index.ts";
import { type Person, personAt } from "./person.ts";

let folder: string;
let project: string;
let app: App;
let lin: Person;
beforeAll(async () => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), "velmora-messages-")));
  project = join(folder, "春季发布");
  for (const name of ["春季发布/docs", "春季发布/images"]) mkdirSync(join(folder, name), { recursive: true });
  writeFileSync(join(project, "docs/季度 报告 #1.md"), "# 报告");
  writeFileSync(join(project, "list.md"), "- 一");
  writeFileSync(join(project, "全部 原件.zip"), "PK\0\0");
  writeFileSync(join(project, "images/hall.svg"), `<svg xmlns="http://www.w3.org/2000/svg" width="90" height="60"/>`);
  app = await launchApp();
  await signIn(app);
  lin = personAt(app);
  await lin.openWorkspace(project);
});
afterAll(async () => {
  await app[Symbol.asyncDispose]();
  rmSync(folder, { recursive: true, force: true });
});

const REPLY = `## 结果

由 \\(a^2\\) 得 \\[a
+b\\] 两处一致。

| 环节 | 时间 |
| --- | --- |
| 签到 | 14:00 |

\`\`\`ts
const steps: string[] = [];
\`\`\`

\`\`\`mermaid
graph LR
  A[签到] --> B[开场]
\`\`\`

![会场](images/hall.svg)

[报告](<docs/季度 报告 #1.md>)、[清单](OLD_PLACE/list.md)、[原件](全部 原件.zip) 和 [新稿](draft.md)。`;

const markdown = () => lin.message("assistant").locator(".markdown").last();
const shows = (text: string) =>
  app.page.getByRole("complementary", { name: "成果阅读器" }).getByText(text, { exact: true }).waitFor();

it("a reply looks the same while it grows, when it ends and after a reload", async () => {
  const text = REPLY.replace("OLD_PLACE", join(folder, "old"));
  await app.service.script({ text: text.match(/[\s\S]{1,5}/g)!, pieceMs: 15 });
  await lin.say("整理一下");
  await markdown().getByText("两处一致").waitFor();
  const early = (await markdown().locator("> *").first().elementHandle())!;
  await markdown().getByRole("button", { name: "draft.md" }).waitFor();
  await lin.sees("工作当前未运行", "整理一下");
  expect(await early.evaluate((element) => element.isConnected)).toBe(true);

  const look = async () => {
    await markdown().locator(".diagram").waitFor();
    await markdown().getByRole("img", { name: "会场" }).waitFor();
    return [await markdown().innerText(), (await markdown().boundingBox())!.height];
  };
  const before = await look();
  await app.page.reload();
  expect(await look()).toEqual(before);
});

it("opens the mentioned files, even if they were moved", async () => {
  const chip = (name: string) => markdown().getByRole("button", { name });
  await chip("季度 报告 #1.md").click();
  await shows("报告");
  await chip("全部 原件.zip").click();
  await shows("暂不支持 ZIP 格式内联预览");

  renameSync(join(project, "list.md"), join(project, "docs/list.md"));
  await chip("list.md").click();
  await shows("一");

  await markdown().locator("[data-missing]", { hasText: "draft.md" }).waitFor();
  writeFileSync(join(project, "draft.md"), "新");
  await markdown().locator("button:not([data-missing])", { hasText: "draft.md" }).waitFor();
  await chip("draft.md").click();
  await shows("新");
});

it("the page can load a part of a file, and a page from the file server can't access the core", async () => {
  writeFileSync(join(project, "clip.mp4"), "0123456789");
  writeFileSync(join(project, "page.html"), "<script>parent.postMessage(typeof pageBridge, '*')</script>");
  const [status, part, bridge] = await app.page.evaluate(async (base) => {
    const address = async (name: string) =>
      (await pageBridge.resolveFilePath(name, { candidateBasePaths: [base] }))!.url;
    const reply = await fetch(await address("clip.mp4"), { headers: { Range: "bytes=3-5" } });
    const frame = document.createElement("iframe");
    frame.src = await address("page.html");
    const said = new Promise((resolve) => addEventListener("message", ({ data }) => resolve(data), { once: true }));
    document.body.append(frame);
    const type = await said;
    frame.remove();
    return [reply.status, await reply.text(), type];
  }, project);
  expect([status, part, bridge]).toEqual([206, "345", "undefined"]);
});

it("shows the files that a skill has created, also after a restart, with the mentioned file first, and opens them", async () => {
  await lin.newSession();
  const till = ["日期,门店,金额", "2026-08-03,江边,￥120.50", "8月6日,站前,80元", "20260815,江边,9.5", "合计,,210"];
  writeFileSync(join(project, "流水.csv"), iconv.encode(till.join("\r\n"), "gbk"));
  const [skill] = globSync("accounts/*/desktop/skill-library/skills/xlsx/scripts/xlsx.mjs", { cwd: app.dataRoot });
  const operations = [
    { op: "tidy", from: "数据", name: "整理" },
    { op: "summary", from: "整理", name: "汇总", by: ["门店"], values: [{ column: "金额", calc: "sum" }] },
  ];
  const run = `"\${VELMORA_NODE:-node}" "${join(app.dataRoot, skill!)}" edit 流水.csv - out/汇总.xlsx`;
  const desktop = join(app.dataRoot, "桌面");
  const save = `mkdir -p out '${desktop}' && printf x > out/草稿.md && printf x > '${desktop}/门店.txt'`;
  const command = `${save} && ${run} <<'END'\n${JSON.stringify(operations)}\nEND`;
  await app.service.script(
    { tools: [{ name: "bash", args: { command: `cd "${project}" && ${command}` } }] },
    { text: "写好了：[汇总](out/汇总.xlsx)。门店.txt 在桌面上。" },
  );
  await lin.say("总结一下");
  await lin.sees("工作当前未运行", "总结一下");
  const results = () =>
    app.page
      .getByRole("region", { name: "工作成果" })
      .last()
      .getByRole("button", { name: /^阅读成果：/ });
  const names = () => results().evaluateAll((cards) => cards.map((card) => card.getAttribute("aria-label")));
  const expected = ["阅读成果：汇总.xlsx", "阅读成果：门店.txt"];
  await expect.poll(names).toEqual(expected);
  await app.page.getByRole("button", { name: /^还有 1 份成果.*草稿\.md/ }).waitFor();
  // The card shows the time of the present file, whoever has changed it last.
  utimesSync(join(project, "out/汇总.xlsx"), new Date(2024, 2, 5, 8, 9), new Date(2024, 2, 5, 8, 9));
  rmSync(join(desktop, "门店.txt"));
  await app.restart();
  await lin.button("工作当前未运行 总结一下").click();
  await expect.poll(names).toEqual(["阅读成果：汇总.xlsx", "阅读成果：草稿.md"]);
  await app.page.getByText("已改名、移走或删除：门店.txt").waitFor();
  await results().first().getByText("当前版本 · 表格 · 3/5 08:09").waitFor();
  await results().first().click();
  await shows("210");
});
