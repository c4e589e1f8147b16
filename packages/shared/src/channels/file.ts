// Files that messages and previews refer to. A path that leads to nothing, or to a file that can't be shown, gives null.
import type {
  DocumentHtml,
  FileAccess,
  FoundFile,
  OfficePreview,
  PdfPreview,
  ResolvedFile,
  ResolvedTextFile,
  TextToSave,
} from "../types/files.ts";
import { type ByChannel, request } from "./request.ts";

export const FILE_REQUESTS = {
  /** Null when the file isn't found or can't be shown as text. With `maxLength`, no more than so many characters of it. */
  resolveAndReadFile:
    request("file:resolve-and-read").as<
      (filePath: string, access?: FileAccess, maxLength?: number) => ResolvedTextFile | null
    >(3),
  /** Where the file lies, and its stamp, to find out whether it has changed. */
  findFile: request("file:find").as<(filePath: string, access?: FileAccess) => FoundFile | null>(2),
  /** Those of the paths that no longer exist. */
  filterMissingFilePaths: request("file:missing-batch").as<(filePaths: string[], access?: FileAccess) => string[]>(2),
  /** Where each path leads. Unlike "file:resolve-path" it uses up none of the addresses under which pages load files. */
  locateFilePaths: request("file:locate-batch").as<(filePaths: string[], access?: FileAccess) => (string | null)[]>(2),
  /**
   * Replaces an existing file, and creates one only when asked to. Gives its new stamp; false when the path is refused, or the
   * file is no longer the one with the given stamp.
   */
  writeTextFile:
    request("file:write-text").as<
      (filePath: string, content: string, access?: FileAccess, mayCreate?: boolean, stamp?: string) => string | false
    >(5),
  /** An address under which the page can load the file; null when it isn't found. */
  resolveFilePath: request("file:resolve-path").as<(filePath: string, access?: FileAccess) => ResolvedFile | null>(2),
  preparePdfPreview:
    request("file:prepare-pdf-preview").as<(filePath: string, access?: FileAccess) => PdfPreview | null>(2),
  /** The bytes in base64; null when the file isn't found or is bigger than `maxSize`. */
  readBinaryBase64:
    request("file:read-binary-base64").as<(filePath: string, access?: FileAccess, maxSize?: number) => string | null>(
      3,
    ),
  docxToHtml: request("file:docx-to-html").as<(filePath: string, access?: FileAccess) => DocumentHtml | null>(2),
  officeToHtml: request("file:office-to-html").as<(filePath: string, access?: FileAccess) => OfficePreview | null>(2),
};

export type FileRequests = ByChannel<typeof FILE_REQUESTS>;

export const FILE_SYNC_SENDS = {
  /** For a page that is closing: as `writeTextFile`, and false also when the writing fails. */
  writeTextFileSync: request("file:write-text-sync").as<(text: TextToSave) => string | false>(1),
};

export type FileSyncSends = ByChannel<typeof FILE_SYNC_SENDS>;
