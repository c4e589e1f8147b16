// Opens PDFs for reading.
import "./environment.ts";
import { explainPdfError } from "@velmora/documents/pdf/pages.ts";
import "pdfjs-dist/legacy/build/pdf.worker.mjs";
import { getDocument, type PDFDocumentProxy, VerbosityLevel } from "pdfjs-dist/legacy/build/pdf.mjs";
import { readLibraryFile } from "./library-files.ts";

class LibraryFiles {
  async fetch({ filename }: { filename: string }): Promise<Uint8Array> {
    return readLibraryFile(filename);
  }
}

/** `file` is named if it can't be opened. */
export async function withPdf<Result>(
  bytes: Uint8Array,
  use: (pdf: PDFDocumentProxy) => Promise<Result>,
  { onlyText = false, file }: { onlyText?: boolean; file?: string } = {},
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
    fontExtraProperties: true,
    // Decoding pictures would take most of the time.
    maxImageSize: onlyText ? 0 : -1,
  });
  try {
    return await use(await task.promise);
  } catch (error) {
    throw explainPdfError(error, file);
  } finally {
    await task.destroy();
  }
}
