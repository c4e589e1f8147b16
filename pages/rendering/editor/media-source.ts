// Converts the sources of pictures and videos to addresses that the page can load, and copies pictures to the
// clipboard.
import type { FileAccess, ResolvedFile } from "@velmora/shared/types/files.ts";
import { decodePercent } from "@velmora/shared/utils/mention-tokens.ts";
import { getMimeTypeForFileName, uniqueNonEmptyStrings } from "../../rules/paths.ts";

/**
 * Access to the files around a document. Without it, sources are used as they are written, and links to files can't be
 * opened.
 */
export interface FileAccessReference {
  /** Read each time that a source is resolved. */
  readonly current: FileAccess | undefined;
  /** Opens the target of a link, which is passed as it is written. */
  open?(target: string): void;
  /** Functions that check whether a displayed file has changed. */
  readonly looks?: Set<() => void>;
  /** The displayed pictures by their source, ready to be copied: the clipboard only takes what is there at once. */
  readonly copies?: Map<string, PictureCopy>;
}

export interface PictureCopy {
  /** A "data:" address. */
  content: string;
  shown: HTMLImageElement;
}

export const isFileSource = (source: string): boolean => !/^(?:https?:|data:|blob:|velmora-file:)/i.test(source);

/**
 * Calls `show` with the source as it is written, and then with the file's address and the file. Its stamp stands for its
 * version. If `known` is given, `show` is only called if the stamp differs. Returns a function that cancels this.
 */
export function resolveMediaSource(
  source: string,
  access: FileAccessReference | null,
  show: (address: string, file?: ResolvedFile) => void,
  known?: string,
): () => void {
  let isWanted = true;
  const isFile = /^file:/i.test(source);
  if (known === undefined) show(isFile ? "" : source);
  const path = isFile ? source.replace(/^file:(?:\/\/(?:localhost)?(?=\/))?(?:\/(?=[A-Za-z]:))?/i, "") : source;
  if (access && path && isFileSource(path)) {
    void findFile(path, access).then((file) => {
      if (isWanted && (known === undefined || file?.stamp !== known)) show(file?.url ?? "", file);
    });
  }
  return () => {
    isWanted = false;
  };
}

async function findFile(path: string, access: FileAccessReference): Promise<ResolvedFile | undefined> {
  try {
    for (const candidate of uniqueNonEmptyStrings([path, decodePercent(path)])) {
      const resolved = await pageBridge.resolveFilePath(candidate, { ...access.current, unasked: true });
      if (resolved?.url) return resolved;
    }
  } catch {
    // The missing picture is visible enough.
  }
  return undefined;
}

/** The clipboard needs a second for 15 MB, so that photos are made smaller, and large animations become still. */
const LARGE = 500_000;
const LARGE_ANIMATION = 5_000_000;

/** Returns a "data:" address. */
export async function readCopy(path: string, access: FileAccess | undefined): Promise<string | null> {
  const type = getMimeTypeForFileName(path);
  const maxSize = /gif|svg/.test(type) ? LARGE_ANIMATION : LARGE;
  // Not all text programs know the newer types.
  const data = /webp|octet-stream/.test(type) ? null : await pageBridge.readBinaryBase64(path, access, maxSize);
  return data ? `data:${type};base64,${data}` : pageBridge.shrinkPicture(path, access);
}

interface CopyResult {
  success: boolean;
  message?: string;
}

export async function copyImageFromSource(
  address: string,
  copy: (dataUrl: string) => Promise<CopyResult>,
): Promise<CopyResult> {
  if (!address) return { success: false, message: "无效的图片数据" };
  try {
    const result = await copy(address.startsWith("data:") ? address : await download(address));
    return result.success ? result : { success: false, message: result.message || "复制失败" };
  } catch {
    return { success: false, message: "复制失败，请检查图片是否可访问" };
  }
}

async function download(address: string): Promise<string> {
  const response = await fetch(address);
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  return readAsDataUrl(await response.blob());
}

export function readAsDataUrl(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}
