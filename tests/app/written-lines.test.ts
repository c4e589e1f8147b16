// Tests that the texts of people and agents are shown unchanged: in messages, answers and files.
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { paste } from "../../pages/conversation/composer/test-paste.ts";
import { type App, launchApp, signIn } from "./index.ts";
import { type Person, personAt } from "./person.ts";
import { PLAIN_LINES, TYPED_LINES } from "./written-lines.ts";

let folder: string;
let app: App;
let lin: Person;
beforeAll(async () => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), "velmora-lines-")));
  mkdirSync(join(folder, "原文"));
  writeFileSync(join(folder, "原文/原文.md"), PLAIN_LINES.join("\n\n"));
  app = await launchApp();
  await signIn(app);
  lin = personAt(app);
  await lin.openWorkspace(join(folder, "原文"));
});
afterAll(async () => {
  await app[Symbol.asyncDispose]();
  rmSync(folder, { recursive: true, force: true });
});

const linesOf = (text: string) => text.split("\n").filter((line) => line.trim() && line !== "原文.md");

it("shows lines unchanged", async () => {
  await app.service.script({ text: `${PLAIN_LINES.join("\n\n")}\n\n[原文](原文.md)` });
  const typed = [...TYPED_LINES, ...PLAIN_LINES];
  await lin.composer.click();
  await paste(app.page, { text: typed.join("\n") });
  await app.page.keyboard.press("Enter");
  await lin.message("assistant").getByRole("button", { name: "原文.md" }).click();
  expect(linesOf(await lin.message("user").locator(".markdown").innerText())).toEqual(typed);
  expect(linesOf(await lin.message("assistant").locator(".markdown").innerText())).toEqual(PLAIN_LINES);
  const reader = app.page.getByRole("complementary", { name: "成果阅读器" });
  const shown = reader.getByText(PLAIN_LINES.at(-1)!, { exact: true });
  await shown.waitFor();
  expect(linesOf(await reader.locator(".ProseMirror").innerText())).toEqual(PLAIN_LINES);
});
