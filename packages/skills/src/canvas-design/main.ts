// "canvas-design.mjs" of the skill "canvas-design".
import { extname } from "node:path";
import { type OpenPage, type Size, withPage } from "../shared/browser.ts";
import { Problem, requireNames, runCommands } from "../shared/commands.ts";
import { assertFree, writeResult } from "../shared/files.ts";

/** In pixels. The browser draws no longer side. */
const LONGEST_SIDE = 16_000;

const CUT_TEXTS = `(() => {
  const texts = document.createTreeWalker(document.documentElement, NodeFilter.SHOW_TEXT);
  const cut = [];
  while (texts.nextNode()) {
    const range = document.createRange();
    range.selectNodeContents(texts.currentNode);
    const { left, top, right, bottom, height } = range.getBoundingClientRect();
    const words = texts.currentNode.data.trim();
    if (words && height > 0 && (left < -1 || top < -1 || right > innerWidth + 1 || bottom > innerHeight + 1)) cut.push(words.slice(0, 20));
  }
  return cut;
})()`;

await runCommands({
  export: {
    usage: "<设计.html 或 设计.svg> <输出.png 或 输出.pdf> --size 1080x1440 [--scale 2]",
    options: { size: { type: "string" }, scale: { type: "string" } },
    run(names, options) {
      const [file, output] = requireNames(names, ["设计", "输出文件"]);
      const format = extname(output).toLowerCase();
      if (format !== ".png" && format !== ".pdf") throw new Problem("输出文件的扩展名写 .png 或 .pdf。");
      const size = readSize(String(options.size ?? ""));
      const scale = Number(options.scale ?? 1);
      if (!(scale > 0 && Math.max(size.width, size.height) * scale <= LONGEST_SIDE)) {
        throw new Problem(`--scale 是放大的倍数；放大后最长的边不能超过 ${LONGEST_SIDE} 像素。`);
      }
      assertFree(output, options.overwrite);
      return withPage({ page: { file }, purpose: "导出图片和 PDF ", size, offline: true }, async (page) => {
        const warnings = [
          ...(await page.evaluate<string[]>(CUT_TEXTS)).map((words) => `文字“${words}”超出了画面`),
          ...page.missing.map((source) => `图片 ${source} 没有找到`),
          ...[...page.requests]
            .filter((address) => !address.startsWith("file:"))
            .map((address) => `没有联网加载 ${address}，先下载到本地`),
          ...[...page.errors].map((error) => `脚本错误：${error}`),
        ];
        await writeResult(
          output,
          await (format === ".png" ? page.picture(size, scale) : print(page, size)),
          options.overwrite,
        );
        const measure =
          format === ".png" ? `${Math.round(size.width * scale)}×${Math.round(size.height * scale)} 像素` : "1 页";
        return [`已生成 ${output}，${measure}`, ...warnings.map((warning) => `注意：${warning}。`)].join("\n");
      });
    },
  },
});

function readSize(text: string): Size {
  const [, width, height] = /^([1-9]\d*)[x×]([1-9]\d*)$/i.exec(text) ?? [];
  if (!width || !height) throw new Problem("用 --size 写出画面的宽和高（像素），如 --size 1080x1440。");
  return { width: Number(width), height: Number(height) };
}

/** One page of the design's size, at 96 pixels an inch. */
async function print(page: OpenPage, { width, height }: Size): Promise<Uint8Array> {
  await page.send("Emulation.setEmulatedMedia", { media: "screen" });
  const margins = { marginTop: 0, marginRight: 0, marginBottom: 0, marginLeft: 0 };
  return page.print({
    ...margins,
    paperWidth: width / 96,
    paperHeight: height / 96,
    preferCSSPageSize: false,
    pageRanges: "1",
  });
}
