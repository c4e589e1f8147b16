// The thread that converts a document. The core ends it after its answer.
import { readFile } from "node:fs/promises";
import { basename, extname } from "node:path";
import { parentPort, workerData } from "node:worker_threads";
import { LimitError, OfficePackage } from "@velmora/documents/office-package.ts";
import { Problem } from "@velmora/documents/problem.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { type OfficeContent, textContent } from "./office-html.ts";
import { convertPresentation } from "./presentation.ts";
import { convertSpreadsheet } from "./spreadsheet.ts";

/** Limited, since a long text that is used in many cells could take more memory than there is. */
const MAX_HTML_LENGTH = 100_000_000;

export interface ConversionJob {
  path: string;
  kind: OfficeContent["kind"] | "word";
  /** Returns only the text, with a reader that accepts more files. */
  asText?: boolean;
}

export type Converted = { html: string; text: string };
export type ConversionReply = Converted | { error: string; isBeyondLimit: boolean };

async function convert({ path, kind, asText }: ConversionJob): Promise<Converted> {
  if (asText) return convertText(path, kind);
  using document = await OfficePackage.open(path);
  if (kind === "spreadsheet") return await convertSpreadsheet(document, basename(path));
  await document.checkUnpackedSize();
  if (kind === "presentation") return convertPresentation(await readFile(path), basename(path));
  const { convertWord } = await import("./word.ts");
  return { html: await convertWord(await readFile(path)), text: "" };
}

/** Or what is wrong with the file, where that is known. */
async function convertText(path: string, kind: ConversionJob["kind"]): Promise<Converted> {
  const { documentText } = await import("@velmora/documents/text.ts");
  const text = await documentText(await readFile(path), extname(path)).catch((error) => {
    // The advice was written for an agent, but here the user reads it.
    if (error instanceof Problem) return `无法预览：${error.message.replaceAll("请用户", "请")}`;
    throw error;
  });
  return textContent(kind, basename(path), text ?? "无法预览：文件已损坏，或扩展名不对。");
}

try {
  const { html, text } = await convert(workerData as ConversionJob);
  if (html.length > MAX_HTML_LENGTH) throw new LimitError("The preview would be too long.");
  parentPort?.postMessage({ html, text } satisfies ConversionReply);
} catch (error) {
  const isBeyondLimit = error instanceof LimitError || error instanceof RangeError;
  parentPort?.postMessage({ error: errorMessage(error), isBeyondLimit } satisfies ConversionReply);
}
