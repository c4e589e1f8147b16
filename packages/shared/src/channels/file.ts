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

export interface FileRequests {
  /** With `maxLength`, no more than so many characters of it. */
  "file:resolve-and-read": {
    args: [filePath: string, access?: FileAccess, maxLength?: number];
    reply: ResolvedTextFile | null;
  };
  /** For whoever only wants to know whether it has changed. */
  "file:find": { args: [filePath: string, access?: FileAccess]; reply: FoundFile | null };
  /** Those of the paths that no longer exist. */
  "file:missing-batch": { args: [filePaths: string[], access?: FileAccess]; reply: string[] };
  /** Where each path leads. Unlike "file:resolve-path" it uses up none of the addresses under which pages load files. */
  "file:locate-batch": { args: [filePaths: string[], access?: FileAccess]; reply: (string | null)[] };
  /** Where the transcripts of this account's works and chats lie. */
  "file:transcript-folders": { args: []; reply: { works: string; chats: string } };
  /**
   * Replaces an existing file, and creates one only when asked to. Gives its new stamp; false when the path is refused, or the
   * file is no longer the one with the given stamp.
   */
  "file:write-text": {
    args: [filePath: string, content: string, access?: FileAccess, mayCreate?: boolean, stamp?: string];
    reply: string | false;
  };
  "file:resolve-path": { args: [filePath: string, access?: FileAccess]; reply: ResolvedFile | null };
  "file:prepare-pdf-preview": { args: [filePath: string, access?: FileAccess]; reply: PdfPreview | null };
  /** The bytes in base64; null for a file above the given number of bytes. */
  "file:read-binary-base64": { args: [filePath: string, access?: FileAccess, maxSize?: number]; reply: string | null };
  "file:docx-to-html": { args: [filePath: string, access?: FileAccess]; reply: DocumentHtml | null };
  "file:office-to-html": { args: [filePath: string, access?: FileAccess]; reply: OfficePreview | null };
}

export interface FileSyncSends {
  /** As "file:write-text"; false also when the writing fails. */
  "file:write-text-sync": { args: [text: TextToSave]; reply: string | false };
}
