// Opens PDFs for reading.
import "./environment.ts";
import "pdfjs-dist/legacy/build/pdf.worker.mjs";
import { getDocument, type PDFDocumentProxy, VerbosityLevel } from "pdfjs-dist/legacy/build/pdf.mjs";
import { Problem } from "../shared/commands.ts";
import { readLibraryFile } from "./library-files.ts";

class LibraryFiles {
  async fetch({ filename }: { filename: string }): Promise<Uint8Array> {
    return readLibraryFile(filename);
  }
}

export async function withPdf<Result>(
  bytes: Uint8Array,
  use: (pdf: PDFDocumentProxy) => Promise<Result>,
): Promise<Result> {
  const task = getDocument({
    // A copy, since the library takes away what it gets.
    data: new Uint8Array(bytes),
    verbosity: VerbosityLevel.ERRORS,
    BinaryDataFactory: LibraryFiles,
    // Not real addresses: only their presence counts.
    cMapUrl: "maps/",
    wasmUrl: "decoders/",
    cMapPacked: true,
    useWorkerFetch: false,
  });
  try {
    return await use(await task.promise);
  } catch (error) {
    throw explain(error);
  } finally {
    await task.destroy();
  }
}

const PICTURE = /\.(jpe?g|png|gif|webp|bmp|tiff?|heic)$/i;

/** Both PDF libraries tell a locked file from a broken one by the error's name or text. */
export function explain(error: unknown, file = "文件"): unknown {
  const { name = "", message = "" } = error as Error;
  if (name === "PasswordException" || /encrypted/i.test(message)) {
    return new Problem(`${file} 有密码。请用户另存一份没有密码的，再重试。`);
  }
  if (name === "InvalidPDFException" || /PDF (header|structure)|parse/i.test(message)) {
    if (PICTURE.test(file))
      return new Problem(
        `${file} 是图片，不是 PDF。先用 pdf new 把图片做成 PDF：草稿里一页放一张，中间写 <!-- 分页 -->。`,
      );
    return new Problem(`${file} 不是完整的 PDF：可能没有下载完，或扩展名不对。`);
  }
  return error;
}
