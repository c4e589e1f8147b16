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
