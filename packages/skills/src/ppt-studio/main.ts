// "ppt-studio.mjs" of the skill "ppt-studio".
import { openDeck } from "@velmora/documents/slides/deck.ts";
import { DECK_COMMANDS, writeNewDeck } from "../pptx/commands.ts";
import { makeDeck } from "../pptx/new.ts";
import { withPage } from "../shared/browser.ts";
import { Problem, requireNames, runCommands } from "../shared/commands.ts";
import { assertFree, readText, writeResult } from "../shared/files.ts";
import { drawDeck } from "./draw-deck.ts";
import { styleNamed } from "./styles.ts";

const style = { type: "string" } as const;
/** Between and around the two slides of a preview. */
const PREVIEW_GAP = 32;

await runCommands({
  preview: {
    usage: "<草稿.md 或 -> <输出.png> --style 样式 [--slide 2]",
    options: { style, slide: { type: "string" } },
    async run(names, { style, slide = "2", overwrite }) {
      const [draft, output] = requireNames(names, ["草稿", "输出文件"]);
      assertFree(output, overwrite);
      const deck = openDeck((await makeDeck(readText(draft), draft, styleNamed(style))).bytes);
      const content = Number(slide) > 1 ? deck.slides[Number(slide) - 1] : undefined;
      if (!content) throw new Problem(`草稿里没有第 ${slide} 页内容页。预览需要封面和至少一页内容。`);
      const { html, size } = drawDeck(deck, [deck.slides[0]!, content]);
      const frame = `<style>body{display:flex;gap:${PREVIEW_GAP}px;padding:${PREVIEW_GAP}px;background:#d9dce1}</style>`;
      const whole = { width: 2 * size.width + 3 * PREVIEW_GAP, height: size.height + 2 * PREVIEW_GAP };
      const job = { page: { html: html + frame }, purpose: "生成预览图", size: whole };
      await writeResult(output, await withPage(job, (page) => page.picture(whole, 0.7)), overwrite);
      return `已生成 ${output}：“${style}”样式的封面和第 ${slide} 页`;
    },
  },
  new: {
    usage: "<草稿.md 或 -> <输出.pptx> --style 样式",
    options: { style },
    run: (names, options) => writeNewDeck(names, options, styleNamed(options.style)),
  },
  ...DECK_COMMANDS,
});
