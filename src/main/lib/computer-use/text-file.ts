// Writes a new text file without opening an application, and reads it again to make sure that it is correct.
import { readFile, writeFile } from "node:fs/promises";
import { isAbsolute, join } from "node:path";

export const MAX_FILENAME_LENGTH = 180;
const TEXT_FILE_NAME = /^[^<>:"/\\|?*\x00-\x1f]*\.txt$/i;
const DEVICE_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

export async function createComputerUseTextFile(folder: string, filename: string, text: string, signal?: AbortSignal) {
  if (!isAbsolute(folder)) throw new Error("目标目录必须是绝对路径");
  if (!TEXT_FILE_NAME.test(filename) || DEVICE_NAME.test(filename) || filename.length > MAX_FILENAME_LENGTH) {
    throw new Error("请提供不含目录和特殊字符的 TXT 文件名");
  }
  signal?.throwIfAborted();
  const path = join(folder, filename);
  const bytes = Buffer.from(text);
  await writeFile(path, bytes, { flag: "wx" });
  if (!bytes.equals(await readFile(path))) throw new Error(`文件已创建但内容核验不一致，请检查 ${path}，不要重复创建`);
  return { path, bytes: bytes.length, verified: true, executionMode: "background" };
}
