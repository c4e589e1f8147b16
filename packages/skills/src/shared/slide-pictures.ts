// A picture of each slide of a page that shows its slides below one another.
import { join } from "node:path";
import type { OpenPage, Size } from "./browser.ts";
import { assertFree, writeResult } from "./files.ts";

interface Wish {
  count: number;
  size: Size;
  /** Without one there are no pictures. */
  folder: string | undefined;
  overwrite?: boolean;
}

/** Gives the line that tells of them. */
export async function saveSlidePictures(page: OpenPage, { count, size, folder, overwrite }: Wish): Promise<string[]> {
  if (!folder) return [];
  const files = Array.from({ length: count }, (_, index) => join(folder, `第${index + 1}页.png`));
  for (const file of files) assertFree(file, overwrite);
  for (const [index, file] of files.entries()) {
    await writeResult(file, await page.picture({ ...size, y: index * size.height }), overwrite);
  }
  return [`每页的图片：${files[0]} 至 第${count}页.png`];
}
