// Takes the picture of README.md anew: the main window after a small, scripted piece of work. Run it as
// `node scripts/readme-picture.ts` whenever the window has changed.
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import sharp from "sharp";
import { launchApp, signIn } from "../tests/app/index.ts";
import { personAt } from "../tests/app/person.ts";

const PICTURE = join(import.meta.dirname, "../docs/main-window.png");
const PAGE = "<h1>河边早市</h1>\n<p>每周六，早上七点开门。</p>\n";
const ANSWER = `网站上的时间已经改成**六点**，其他地方没有写到时间。

要不要给摊主也写一条通知？`;

await using app = await launchApp();
const models = [{ id: "my-model", name: "我的模型", protocol: "openai", reasoning: false }];
await fetch(`${app.service.origin}/test/models`, { method: "PUT", body: JSON.stringify({ models }) });
await signIn(app, "xiaoman");
const xiaoman = personAt(app);

async function work(title: string): Promise<void> {
  await app.service.script({ text: "好的。" });
  await xiaoman.say(title);
  await xiaoman.message("assistant", "好的。").waitFor();
  await xiaoman.sees("工作当前未运行", title);
  await xiaoman.newWork();
}

for (const title of ["整理三月的账目", "春游路线"]) await work(title);
const folder = join(app.dataRoot, "河边早市");
mkdirSync(folder);
writeFileSync(join(folder, "index.html"), PAGE);
await xiaoman.openProject(folder);
await work("给新摊主的指南");

await app.service.script(
  { tools: [{ name: "grep", args: { pattern: "七点" } }] },
  { tools: [{ name: "edit", args: { path: "index.html", edits: [{ oldText: "七点", newText: "六点" }] } }] },
  { text: ANSWER },
);
await xiaoman.say("早市改到六点开门，请改好网站");
await xiaoman.message("assistant", "写一条通知").waitFor();
await xiaoman.conversation.getByRole("region", { name: "工作成果" }).waitFor();
await app.page.mouse.move(0, 0);
await app.page.waitForTimeout(1000);

mkdirSync(join(PICTURE, ".."), { recursive: true });
await sharp(await app.page.screenshot())
  .png({ palette: true, colours: 128, effort: 10 })
  .toFile(PICTURE);
