// Reads the text of documents for agents and conversations. The readers are large, so each is loaded when it is first
// needed.

import { readFile, stat } from "node:fs/promises";
import { extname } from "node:path";
import { findAttachment } from "./attachments.ts";
import { extractPdf } from "./pdf-text.ts";
import { decodeText, isBinary } from "./plain-text.ts";
import { parseRtf } from "./rtf-text.ts";
import { writeSheets } from "./sheet-text.ts";
import { openWord } from "./word-document.ts";

type Reader = (path: string, extension: string) => Promise<string>;

const DOCUMENT_READERS: [extensions: string, read: Reader][] = [
  [".pdf", extractPdf],
  [".doc .dot .wps .wpt", extractLegacyWord],
  [".docx .docm .dotx .dotm", extractWord],
  [".xlsx .pptx .odt .odp .ods .xlsm .xltx .xltm .pptm .potx .potm .ppsx .ppsm", extractOffice],
  [".et .ett .dps .dpt", extractWpsOffice],
  [".rtf", extractRichText],
];
const TEXT_EXTENSIONS =
  ".txt .md .csv .json .xml .html .js .ts .py .yaml .yml .toml .log .ini .cfg .conf .sh .bat .css .scss .less .sql .graphql .env .gitignore .dockerfile";

const READERS = new Map<string, Reader>();
for (const [extensions, read] of [...DOCUMENT_READERS, [TEXT_EXTENSIONS, readText] as const]) {
  for (const extension of extensions.split(" ")) READERS.set(extension, read);
}

/** Whether the file's text can only be read with one of the readers. */
export function isDocument(path: string): boolean {
  const reader = READERS.get(extname(path).toLowerCase());
  return reader !== undefined && reader !== readText;
}

/** The text may be empty, for instance if the pages are scanned. */
export async function extractTextFromFile(path: string): Promise<string> {
  const extension = extname(path).toLowerCase();
  const read = READERS.get(extension) ?? readUnknown;
  if (isDocument(path) && (await stat(path)).size === 0) throw new Error("文件是空的（0 字节），还没有任何内容");
  return read(path, extension);
}

/** `localPath` is the attachment's path in the conversation. */
export async function extractTextFromAttachment(localPath: string): Promise<string> {
  return extractTextFromFile(findAttachment(localPath));
}

export function isDocumentAttachment(mediaType: string): boolean {
  return !mediaType.startsWith("image/");
}

async function readText(path: string): Promise<string> {
  return decodeText(await readFile(path));
}

const IPHONE_PHOTO =
  "这是 iPhone 照片的 HEIC 格式，这里打不开。请把照片另存为 JPG 再添加：电脑上可以用看图软件导出，Mac 上也可以运行 sips -s format jpeg 照片.heic --out 照片.jpg；在 iPhone 的「设置 → 相机 → 格式」里选「兼容性最佳」，以后拍的就是 JPG。";

const ARCHIVE = /^\.(zip|rar|7z|tar|gz|tgz|bz2|xz)$/;

async function readUnknown(path: string, extension: string): Promise<string> {
  console.warn(`[文档解析] 未知格式 ${extension}，尝试作为文本读取: ${path}`);
  const bytes = await readFile(path);
  if (/^\.hei[cf]$/.test(extension)) throw new Error(IPHONE_PHOTO);
  if (ARCHIVE.test(extension)) throw new Error("这是压缩包：请先解压，再读取里面的文件");
  if (isBinary(bytes)) {
    throw new Error(`暂不支持提取 ${extension} 的文字，请另存为 DOCX/XLSX/PPTX 或 PDF 后重试`);
  }
  return decodeText(bytes);
}

async function extractLegacyWord(path: string): Promise<string> {
  const { default: WordExtractor } = await import("word-extractor");
  const text = (await new WordExtractor().extract(path)).getBody();
  console.log(`[文档解析] 旧版 Word/WPS 提取完成: ${text.length} 字符`);
  return text;
}

async function extractWord(path: string): Promise<string> {
  try {
    const text = writeWord(await parseWord(path));
    if (text.trim() !== "") {
      console.log(`[文档解析] DOCX 提取完成: ${text.length} 字符`);
      return text;
    }
  } catch (error) {
    console.warn(`[文档解析] DOCX 提取失败，改用通用解析: ${path}`, error);
  }
  return extractOffice(path);
}

/** A part of a document in the form of the reader. */
interface WordPart {
  type: string;
  value?: string;
  children?: WordPart[];
}

/** Not the reader's own text: it writes each cell of a table on a line of its own, and doesn't mark the end of rows. */
async function parseWord(path: string): Promise<WordPart> {
  const { default: mammoth } = await import("mammoth");
  let document: WordPart = { type: "document" };
  const transformDocument = (parsed: WordPart) => {
    document = parsed;
    return { ...parsed, children: [] };
  };
  await mammoth.convertToHtml(await openWord(path), { transformDocument });
  return document;
}

function writeWord({ type, value, children = [] }: WordPart): string {
  if (type === "text") return value ?? "";
  if (type === "tab") return "\t";
  if (type === "tableRow") {
    return `${children
      .map((cell) =>
        writeWord(cell)
          .trim()
          .replace(/\s*\n\s*/g, " "),
      )
      .join("\t")}\n`;
  }
  const text = children.map(writeWord).join("");
  if (type === "paragraph") return `${text}\n\n`;
  return type === "table" ? `${text}\n` : text;
}

/** The first bytes of new Office files with a password, and of all old ones. */
const LOCKED = Buffer.from("d0cf11e0", "hex");

async function extractOffice(path: string): Promise<string> {
  const bytes = await readFile(path);
  if (bytes.subarray(0, 4).equals(LOCKED)) {
    throw new Error("文件有打开密码，或是旧版格式。请在 Office 中去掉密码，另存为 DOCX/XLSX/PPTX 后重试");
  }
  const { OfficeParser } = await import("officeparser");
  // Switched off, because documents may contain pictures from the network.
  const document = await OfficeParser.parseOffice(bytes, { allowRemoteAssets: false });
  const sheets = document.content.filter(({ type }) => type === "sheet");
  const text = sheets.length > 0 ? writeSheets(sheets) : (await document.to("text")).value;
  console.log(`[文档解析] Office 提取完成: ${text.length} 字符`);
  return text;
}

/** The newer ones are Office files with another name. WPS's own old format can't be read. */
async function extractWpsOffice(path: string, extension: string): Promise<string> {
  try {
    return await extractOffice(path);
  } catch (error) {
    console.error(`[文档解析] WPS 原生格式提取失败: ${path}`, error);
    throw new Error(`暂不支持解析 ${extension} 原生格式，请在 WPS 中另存为 DOCX/XLSX/PPTX 或 PDF 后重试`, {
      cause: error,
    });
  }
}

async function extractRichText(path: string): Promise<string> {
  const text = parseRtf(await readFile(path, "latin1"));
  if (text === "") throw new Error("RTF 文档解析后内容为空，请在编辑器中另存为 DOCX 或 PDF 后重试");
  console.log(`[文档解析] RTF 提取完成: ${text.length} 字符`);
  return text;
}
