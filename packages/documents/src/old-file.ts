// Files in Microsoft's older container: what Office wrote until 2003, and newer files with a password.
import { Problem } from "./problem.ts";

const CONTAINER = [0xd0, 0xcf, 0x11, 0xe0];

export function isOldFile(bytes: Uint8Array): boolean {
  return CONTAINER.every((byte, index) => bytes[index] === byte);
}

/** Searches for the name of a part in the container. */
export function hasStream(bytes: Uint8Array, name: string): boolean {
  return Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).includes(Buffer.from(name, "utf16le"));
}

/** Newer files are put into such a container as a whole when they get a password. */
export const isLocked = (bytes: Uint8Array) => isOldFile(bytes) && hasStream(bytes, "EncryptedPackage");

/** What old files contain. The list of contents is often at the end, which a broken download doesn't have. */
const CONTENTS = ["WordDocument", "Workbook", "Book", "PowerPoint Document"];

/** `extension` is the newer format that can be read in its place. */
export function oldFileProblem(bytes: Uint8Array, extension: string): Problem {
  const advice = `另存为 .${extension} 后重试。`;
  const conversion = `先用 LibreOffice 转换；没有安装就请用户在 Office 里${advice}`;
  if (isLocked(bytes)) return new Problem(`文件有打开密码。请用户在 Office 里去掉密码，${advice}`);
  if (extension === "docx" && hasStream(bytes, "WordDocument"))
    return new Problem(`这是旧版 .doc 格式的文件。只看内容，用 read 工具；要看图片或改它，${conversion}`);
  if (CONTENTS.some((name) => hasStream(bytes, name))) return new Problem(`这是旧版格式的文件。请${conversion}`);
  return new Problem(`文件已损坏或不完整：可能没有下载完。请用户重新取得文件；如果 Office 能打开，${advice}`);
}
