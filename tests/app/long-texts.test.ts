// Tests answers that are much longer than the window: invisible parts need few elements, but nothing is missing.
import { expect, it } from "vitest";
import { launchApp, signIn } from "./index.ts";
import { personAt } from "./person.ts";

it("only renders the visible part of long code, but the whole code can be selected", async () => {
  await using app = await launchApp();
  await signIn(app);
  const lin = personAt(app);
  const lines = Array.from({ length: 3000 }, (_, index) => `const value${index} = ${index};`);
  const code = [...lines, "", JSON.stringify(lines), `"完"`].join("\n");
  const pieces = `看：\n\`\`\`ts\n${code}\n\`\`\``.match(/[\s\S]{1,5000}/g)!;
  await app.service.script({ text: pieces, pieceMs: 20 });
  await lin.say("写很多");
  await lin.sees("工作当前未运行", "写很多");
  const frame = lin.message("assistant").locator(".code-frame pre");
  await expect.poll(async () => (await frame.textContent()) === code).toBe(true);
  // With syntax colours, each line would have six elements.
  await expect.poll(() => frame.locator("*").count(), { timeout: 20_000 }).toBeLessThan(lines.length);
  const select = () =>
    frame.evaluate((element) => {
      getSelection()!.selectAllChildren(element);
      return String(getSelection());
    });
  await expect.poll(async () => (await select()).trimEnd() === code).toBe(true);
  await frame.evaluate((element) => element.scrollIntoView());
  await frame.getByText("value0", { exact: true }).waitFor();
});
