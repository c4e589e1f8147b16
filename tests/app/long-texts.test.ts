// Answers that are far longer than the window: what is out of sight costs the page little, and nothing of it is missing.
import { expect, it } from "vitest";
import { launchApp, signIn } from "./index.ts";
import { personAt } from "./person.ts";

it("draws long code only where it is in sight, and gives all of it to whoever selects it", async () => {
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
  // Coloured, each line would have six.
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
