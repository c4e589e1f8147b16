// Finds the files of a session's pictures. A file may have been changed since it was registered. So if a picture is
// needed again and its file is different, the picture is saved as a copy, named after its hash.
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { SessionMediaEntry } from "@velmora/shared/types/files.ts";
import { renameWhenFree } from "../../../host/busy-files.ts";
import { getAgentDataDir } from "../storage/config-paths.ts";
import { digestOf } from "./media-service.ts";
import { extensionOf } from "./media-types.ts";

/** Returns a file with exactly these bytes. If there is none, it is created. */
export function keepPicture(
  bytes: Buffer,
  sha256: string,
  mediaType: string,
  entry: SessionMediaEntry | undefined,
  dataDir?: string,
): string {
  return entry && readIfSame(entry.localPath, sha256) ? entry.localPath : keepCopy(bytes, sha256, mediaType, dataDir);
}

/**
 * Returns the file to name instead of sending the picture. Only its size is compared, since this is done for all
 * pictures of the conversation at every request.
 */
export function findPictureFile(entry: SessionMediaEntry, getBytes: () => Buffer, dataDir?: string): string {
  const isSame = statSync(entry.localPath, { throwIfNoEntry: false })?.size === entry.size;
  if (isSame) return entry.localPath;
  const copy = copyPath(entry.sha256, entry.mediaType, dataDir);
  return existsSync(copy) ? copy : keepCopy(getBytes(), entry.sha256, entry.mediaType, dataDir);
}

/** Reads a picture that the person has referred to. */
export function readPicture({ localPath, sha256, mediaType, filename }: SessionMediaEntry, dataDir?: string): Buffer {
  const bytes = readIfSame(localPath, sha256) ?? readIfSame(copyPath(sha256, mediaType, dataDir), sha256);
  if (!bytes) throw new Error(`图片 ${filename} 的原件已被修改或删除，请重新添加这张图片后重试`);
  return bytes;
}

function readIfSame(path: string, sha256: string): Buffer | undefined {
  if (!existsSync(path)) return undefined;
  const bytes = readFileSync(path);
  return digestOf(bytes) === sha256 ? bytes : undefined;
}

function keepCopy(bytes: Buffer, sha256: string, mediaType: string, dataDir?: string): string {
  const copy = copyPath(sha256, mediaType, dataDir);
  if (existsSync(copy)) return copy;
  mkdirSync(join(copy, ".."), { recursive: true });
  // Renamed afterwards, so that a file with the final name is always complete.
  const temporary = `${copy}.${process.pid}.tmp`;
  writeFileSync(temporary, bytes);
  renameWhenFree(temporary, copy);
  return copy;
}

function copyPath(sha256: string, mediaType: string, dataDir?: string): string {
  return join(copiesFolder(dataDir), sha256 + extensionOf(mediaType));
}

export function copiesFolder(dataDir = getAgentDataDir()): string {
  return join(dataDir, "attachments", "media-originals");
}
