// "study-explainer.mjs" of the skill "study-explainer".
import { existsSync, readFileSync } from "node:fs";
import { withPage } from "../shared/browser.ts";
import { reportFaults, requireNames, runCommands } from "../shared/commands.ts";
import { assertFree, readSkillFile, readText, writeResult } from "../shared/files.ts";
import { tryLesson } from "./check.ts";
import { makeLesson } from "./page.ts";

const WINDOW = { width: 900, height: 800 };
/** A model sees little of a higher picture. */
const HIGHEST_PICTURE = 6000;

/**
 * Added after the end of a picture, where programs ignore it. With this mark, a picture of an earlier check can be
 * replaced.
 */
const OWN_MARK = Buffer.from("study-explainer check");
const isOwnPicture = (file: string) =>
  existsSync(file) && readFileSync(file).subarray(-OWN_MARK.length).equals(OWN_MARK);

await runCommands({
  build: {
    usage: "<草稿.html 或 -> <输出.html>",
    async run(names, { overwrite }) {
      const [draft, output] = requireNames(names, ["草稿", "输出文件"]);
      const kit = { style: readSkillFile("assets/kit.css"), script: readSkillFile("assets/kit.js") };
      const { html, formulas } = makeLesson(readText(draft), kit);
      await writeResult(output, html, overwrite);
      return `已生成 ${output}，排版了 ${formulas} 个公式。接着用 check 检查。`;
    },
  },
  check: {
    usage: "<页面.html> <截图.png>",
    run(names, { overwrite }) {
      const [file, picture] = requireNames(names, ["页面", "截图文件"]);
      const mayReplace = overwrite || isOwnPicture(picture);
      assertFree(picture, mayReplace);
      return withPage({ page: { file }, purpose: "检查页面", size: WINDOW, offline: true }, async (page) => {
        const faults = await tryLesson(page);
        const height = Math.min(await page.evaluate<number>("document.documentElement.scrollHeight"), HIGHEST_PICTURE);
        const bytes = await page.picture({ ...WINDOW, height });
        await writeResult(picture, Buffer.concat([bytes, OWN_MARK]), mayReplace);
        return reportFaults(faults, "没有脚本错误和网络请求，滑块和题目都能用。", [
          `截图（已展开步骤和解释）：${picture}`,
        ]);
      });
    },
  },
});
