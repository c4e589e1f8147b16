// The text of any document. What a file is, is seen in its bytes, since its name may be wrong. The readers are large, so each
// is loaded when it is first needed.
import { unzipSync } from "fflate";
import { isFlatPackage, packFlat } from "./flat-package.ts";
import { hasStream, isLocked, isOldFile, oldFileProblem } from "./old-file.ts";
import { Problem } from "./problem.ts";

const PDF = "%PDF-";
const RTF = "{\\rtf";
/** What Word 2003 called XML. Web pages may name the same element further inside. */
const OTHER_XML = /^\W*(?:<\?[^>]*>\s*)*<w:(?:wordDocument|document)\b/;

/** `extension` is that of the file's name, with the dot. Undefined if the file is none of these documents. */
export async function documentText(bytes: Uint8Array, extension: string): Promise<string | undefined> {
  if (bytes.length === 0) throw new Problem("文件是空的（0 字节），还没有任何内容");
  const start = Buffer.from(bytes.subarray(0, 1024)).toString("latin1");
  if (start.includes(PDF) || extension === ".pdf") return (await import("./pdf/text.ts")).pdfText(bytes);
  if (start.startsWith("PK")) return packedText(bytes, extension);
  if (start.trimStart().startsWith(RTF)) return richText(bytes);
  if (isFlatPackage(start)) return packedText(packFlat(bytes), extension);
  if (OTHER_XML.test(start))
    throw new Problem("这是 Word 2003 的 XML 格式，读不了。请用户在 Word 或 WPS 里打开，另存为 .docx 后重试。");
  return isOldFile(bytes) ? oldText(bytes, extension) : undefined;
}

const PACKED: [part: RegExp, read: (bytes: Uint8Array) => Promise<string>][] = [
  [/^word[/\\]/i, async (bytes) => (await import("./word/text.ts")).wordText(bytes)],
  [/^xl[/\\]/i, async (bytes) => (await import("./workbook/text.ts")).workbookText(bytes)],
  [/^ppt[/\\]/i, async (bytes) => (await import("./slides/text.ts")).slidesText(bytes)],
  [/^content\.xml$/, async (bytes) => (await import("./open-document.ts")).openDocumentText(bytes)],
];

async function packedText(bytes: Uint8Array, extension: string): Promise<string> {
  const parts: string[] = [];
  try {
    unzipSync(bytes, { filter: ({ name }) => parts.push(name) < 0 });
  } catch {
    throw new Problem(`文件不是完整的 ${extension}：可能没有下载完，或已损坏。`);
  }
  const kind = PACKED.find(([part]) => parts.some((name) => part.test(name)));
  if (!kind) throw new Problem(`文件内容不是 ${extension}，可能是改了扩展名的压缩包。`);
  return kind[1](bytes);
}

async function richText(bytes: Uint8Array): Promise<string> {
  const { parseRtf } = await import("./rtf-text.ts");
  const text = parseRtf(Buffer.from(bytes).toString("latin1"));
  if (text === "") throw new Problem("RTF 文档解析后内容为空，请在编辑器中另存为 DOCX 或 PDF 后重试");
  return text;
}

/** Reads files of Office 2003 and earlier. Only text documents can be read, and no workbooks or presentations. */
async function oldText(bytes: Uint8Array, extension: string): Promise<string> {
  // A newer document with a password has an empty one beside it, for Word 2003.
  const isText = !isLocked(bytes) && (/^\.(do|wp)/.test(extension) || !hasStream(bytes, "Workbook"));
  if (hasStream(bytes, "WordDocument") && isText) return (await import("./old-word.ts")).oldWordText(bytes);
  if (/^\.(ett?|dp[st])$/.test(extension) && !isLocked(bytes))
    throw new Problem(`暂不支持解析 ${extension} 原生格式，请在 WPS 中另存为 DOCX/XLSX/PPTX 或 PDF 后重试`);
  throw oldFileProblem(bytes, /^\.(xl|et)/.test(extension) ? "xlsx" : /^\.(do|wp)/.test(extension) ? "docx" : "pptx");
}
