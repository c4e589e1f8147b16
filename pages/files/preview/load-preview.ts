// Asks the core for what a preview shows. A failure leaves empty what it would have filled.
import type { FileAccess, ResolvedTextFile } from "@velmora/shared/types/files.ts";
import { isSameOrInside } from "../../rules/paths.ts";
import type { PreviewTarget } from "../../state/files.ts";
import type { PreviewContentEntry } from "../preview-contents.ts";
import {
  getParentDirectory,
  isAbsolutePath,
  mergeCandidateBasePaths,
  resolvePreviewFilePath,
} from "../preview-paths.ts";
import { getPreviewKind, type PreviewKind } from "./preview-kind.ts";

export interface PreviewedFile extends PreviewTarget {
  sessionId: string;
  dirPath: string;
}

type Loader = (filePath: string, access: FileAccess) => Promise<Partial<PreviewContentEntry> | null>;

const EMPTY = { oldContent: "", newContent: "" };

const loadText: Loader = async (filePath, access) => {
  const file = await pageBridge.resolveAndReadFile(filePath, access);
  return file && toTextEntry(file);
};

/** First the file is found, so that everything that follows means the same one. */
const foundFirst =
  (load: (file: { resolvedPath: string; url: string }, access: FileAccess) => ReturnType<Loader>): Loader =>
  async (filePath, access) => {
    const file = await pageBridge.resolveFilePath(filePath, access);
    return file && { ...(await load(file, access)), resolvedPath: file.resolvedPath };
  };

const LOADERS: Record<PreviewKind, Loader> = {
  markdown: loadText,
  text: loadText,
  code: loadText,
  unsupported: foundFirst(async () => null),
  image: foundFirst(async ({ url }) => ({ imageDataUrl: url })),
  web: foundFirst(async ({ url }) => ({ htmlSrc: url })),
  pdf: foundFirst(async ({ resolvedPath }, access) => ({
    pdfSrc: (await pageBridge.preparePdfPreview(resolvedPath, access))?.tmpHtmlUrl,
  })),
  word: foundFirst(async ({ resolvedPath }, access) => {
    const document = await pageBridge.docxToHtml(resolvedPath, access);
    return document && { docxHtml: await sanitize(document.html || "<p>（文件为空）</p>") };
  }),
  office: foundFirst(async ({ resolvedPath }, access) => {
    const document = await pageBridge.officeToHtml(resolvedPath, access);
    return document && { officeHtml: await sanitize(document.html), officeText: document.text };
  }),
};

export async function loadPreview(file: PreviewedFile): Promise<PreviewContentEntry> {
  const { filePath, previewOnly } = file;
  try {
    const load = previewOnly ? LOADERS[getPreviewKind(filePath)](filePath, accessOf(file)) : loadChanges(file);
    return { ...EMPTY, ...(await load) };
  } catch (error) {
    console.warn("[DiffTabContent] 读取失败:", filePath, error);
    return EMPTY;
  }
}

export function toTextEntry({ resolvedPath, content, isBinary, isNotUtf8 }: ResolvedTextFile): PreviewContentEntry {
  return { ...EMPTY, newContent: content, resolvedPath, isBinary, isEditable: !isBinary && !isNotUtf8 };
}

function accessOf({ sessionId, filePath, basePaths, dirPath }: PreviewedFile): FileAccess {
  return {
    sessionId,
    candidateBasePaths: mergeCandidateBasePaths(basePaths, isAbsolutePath(filePath) ? null : dirPath),
  };
}

/** The file's own folder leads to its repository. That of the work may lie anywhere else. */
async function loadChanges(file: PreviewedFile): ReturnType<Loader> {
  const { sessionId, baseRef, gitRoot, dirPath } = file;
  const wanted = gitRoot ? resolvePreviewFilePath(file, dirPath) : file.filePath;
  const resolvedPath = (await pageBridge.resolveFilePath(wanted, accessOf(file)))?.resolvedPath;
  const path = resolvedPath ?? resolvePreviewFilePath(file, dirPath);
  const folder = getParentDirectory(path, dirPath);
  const changes = await pageBridge.getDiffContents({
    ...{ sessionId, baseRef, dirPath: folder },
    ...(gitRoot && isSameOrInside(gitRoot, path) && { gitRoot }),
    filePath: path,
  });
  return { ...changes, resolvedPath };
}

async function sanitize(html: string): Promise<string> {
  return (await import("dompurify")).default.sanitize(html);
}
