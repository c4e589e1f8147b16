// Pictures for other programs.
import { oneAtATimeByKey } from "@velmora/shared/utils/one-at-a-time.ts";
import type { Host } from "../../../host/host.ts";

/** Copies the picture of a data address to the clipboard, in any format. */
export async function copyPicture(
  dataUrl: unknown,
  clipboard: Host["clipboard"],
): Promise<{ success: boolean; message?: string }> {
  const data = typeof dataUrl === "string" ? /^data:image\/[^,]*;base64,(.+)$/s.exec(dataUrl)?.[1] : undefined;
  if (!data) return { success: false, message: "无效的图片数据" };
  const { default: sharp } = await import("sharp");
  const png = await sharp(Buffer.from(data, "base64"))
    .png()
    .toBuffer()
    .catch(() => null);
  if (!png) return { success: false, message: "该格式图片暂不支持复制" };
  try {
    await clipboard.writeImage(png);
    return { success: true };
  } catch (error) {
    console.error("[ScratchPad] 复制图片到剪贴板失败:", error);
    return { success: false, message: "复制失败" };
  }
}

const inTurn = oneAtATimeByKey<number>();
let count = 0;

/** Two at a time, or the photos of an article would hold all other work with files. */
export function shrinkPicture(path: string): Promise<string> {
  return inTurn(count++ % 2, async () => {
    const { default: sharp } = await import("sharp");
    const picture = await sharp(path, { autoOrient: true })
      .resize({ width: 1600, withoutEnlargement: true })
      .flatten({ background: "#ffffff" })
      .jpeg({ quality: 85 })
      .toBuffer();
    return `data:image/jpeg;base64,${picture.toString("base64")}`;
  });
}
