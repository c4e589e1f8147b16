// From the source that a document names to an address that the page can load, and from there to the clipboard.
import type { FileAccess, ResolvedFile } from "@velmora/shared/types/files.ts";
import { decodePercent } from "@velmora/shared/utils/mention-tokens.ts";
import { uniqueNonEmptyStrings } from "../../rules/paths.ts";

/**
 * The files around a document. An editor without them shows its sources as they are written, and follows no link to a
 * file.
 */
export interface FileAccessReference {
  /** Read whenever a source is resolved. */
  readonly current: FileAccess | undefined;
  /** Gets the target of a link as it is written. */
  open?(target: string): void;
  /** Each looks whether a file that is shown has changed. */
  readonly looks?: Set<() => void>;
}

/**
 * `show` may be called twice: with the source as it stands, then with its address and the file's stamp. With a `known`
 * stamp it is called only if the file has another one. Returns what cancels that.
 */
export function resolveMediaSource(
  source: string,
  access: FileAccessReference | null,
  show: (address: string, stamp?: string) => void,
  known?: string,
): () => void {
  let isWanted = true;
  const isFile = /^file:/i.test(source);
  if (known === undefined) show(isFile ? "" : source);
  const path = isFile ? source.replace(/^file:(?:\/\/(?:localhost)?(?=\/))?(?:\/(?=[A-Za-z]:))?/i, "") : source;
  const isLocal = path && !/^(?:https?:|data:|blob:|velmora-file:)/i.test(path);
  if (access && isLocal) {
    void findFile(path, access).then((file) => {
      if (isWanted && (known === undefined || file?.stamp !== known)) show(file?.url ?? "", file?.stamp);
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
    // The empty picture says it.
  }
  return undefined;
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
