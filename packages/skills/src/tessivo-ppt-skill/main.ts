// "tessivo-ppt-skill.mjs" of the skill "tessivo-ppt-skill".
import { offlineFaults, withPage } from "../shared/browser.ts";
import { Problem, reportFaults, requireNames, runCommands } from "../shared/commands.ts";
import { readSkillFile, readText, writeResult } from "../shared/files.ts";
import { saveSlidePictures } from "../shared/slide-pictures.ts";
import { makeShow } from "./show.ts";

const SLIDE = { width: 1280, height: 720 };

const OVERFLOWS = `[...document.querySelectorAll("main > section")].map((slide) =>
  [slide, ...slide.querySelectorAll(".body, .text, article")].some(
    (part) => part.scrollHeight > part.clientHeight + 4 || part.scrollWidth > part.clientWidth + 4))`;

await runCommands({
  new: {
    usage: "<草稿.md 或 -> <输出.html>",
    async run(names, { overwrite }) {
      const [draft, output] = requireNames(names, ["草稿", "输出文件"]);
      const player = { style: readSkillFile("assets/player.css"), script: readSkillFile("assets/player.js") };
      const { html, slides } = await makeShow(readText(draft), draft, player);
      await writeResult(output, html, overwrite);
      return `已生成 ${output}，${slides} 页。接着用 check 检查。`;
    },
  },
  check: {
    usage: "<演示.html> [--pictures 文件夹]",
    options: { pictures: { type: "string" } },
    run(names, { pictures, overwrite }) {
      const [file] = requireNames(names, ["文件"]);
      return withPage({ page: { file }, purpose: "检查演示", size: SLIDE, offline: true }, async (page) => {
        // In print all slides stand below one another.
        await page.send("Emulation.setEmulatedMedia", { media: "print" });
        const slides = await page.evaluate<boolean[]>(OVERFLOWS);
        const count = slides.length;
        if (count === 0) throw new Problem(`${file} 里没有幻灯片。只能检查用 new 生成的演示。`);
        const full = slides.flatMap((isFull, index) =>
          isFull ? [`第 ${index + 1} 页的内容放不下，删减或拆成两页`] : [],
        );
        const saved = await saveSlidePictures(page, {
          count,
          size: SLIDE,
          folder: pictures as string | undefined,
          overwrite,
        });
        return reportFaults([...offlineFaults(page), ...full], `${count} 页都放得下，没有脚本错误和网络请求。`, saved);
      });
    },
  },
});
