// Requests about the page of notes.

import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { ScratchPadRequests, ScratchPadSyncSends } from "@velmora/shared/channels/scratch-pad.ts";
import { createScratchPad } from "../lib/settings/scratch-pad.ts";
import { replaceFile } from "../lib/storage/replace-file.ts";
import type { Handlers, IpcContext } from "./handlers.ts";

export function scratchPadHandlers({
  host,
}: Pick<IpcContext, "host">): Handlers<keyof ScratchPadRequests | keyof ScratchPadSyncSends> {
  const pad = createScratchPad();
  return {
    "scratch-pad:load": () => pad.load(),
    "scratch-pad:save": (_from, content, sentAt) => pad.save(content, sentAt),
    "scratch-pad:save-sync": (_from, content) => pad.saveFinally(content),
    async "scratch-pad:export"(_from, markdown, dirPath, filename) {
      const path = filename ? join(dirPath, filename) : dirPath;
      await mkdir(dirname(path), { recursive: true });
      await replaceFile(path, markdown);
      console.log("[ScratchPad] 已导出:", path);
      return path;
    },
    "scratch-pad:choose-export-path": ({ window }, defaultPath) =>
      host.dialogs.save(
        {
          title: "导出 Scratch Pad 为 Markdown",
          defaultPath,
          filters: [
            { name: "Markdown", extensions: ["md"] },
            { name: "所有文件", extensions: ["*"] },
          ],
        },
        window,
      ),
    async "scratch-pad:copy-image"(_from, dataUrl) {
      const data = typeof dataUrl === "string" ? /^data:image\/[^,]*;base64,(.+)$/s.exec(dataUrl)?.[1] : undefined;
      if (!data) return { success: false, message: "无效的图片数据" };
      const png = await toPng(Buffer.from(data, "base64"));
      if (!png) return { success: false, message: "该格式图片暂不支持复制" };
      try {
        await host.clipboard.writeImage(png);
        return { success: true };
      } catch (error) {
        console.error("[ScratchPad] 复制图片到剪贴板失败:", error);
        return { success: false, message: "复制失败" };
      }
    },
  };
}

async function toPng(image: Buffer): Promise<Buffer | null> {
  const { default: sharp } = await import("sharp");
  return sharp(image)
    .png()
    .toBuffer()
    .catch(() => null);
}
