// Where the pictures of a session lie on this machine. A registered file may have been written anew since, so each picture
// that is needed once more and no longer stands in its file gets a copy under its digest.
import { existsSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { SessionMediaEntry } from "@velmora/shared/types/files.ts";
import { renameWhenFree } from "../../../host/busy-files.ts";
import { getAgentDataDir } from "../storage/config-paths.ts";
import { digestOf } from "./media-service.ts";
import { extensionOf } from "./media-types.ts";

/** The file that holds these very bytes; they are written when there is none. */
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
 * The file to tell the model of instead of sending the picture. A look at the size has to do here, since every request
 * asks for all pictures of the conversation.
 */
export function findPictureFile(entry: SessionMediaEntry, getBytes: () => Buffer, dataDir?: string): string {
  const isSame = statSync(entry.localPath, { throwIfNoEntry: false })?.size === entry.size;
  if (isSame) return entry.localPath;
  const copy = copyPath(entry.sha256, entry.mediaType, dataDir);
  return existsSync(copy) ? copy : keepCopy(getBytes(), entry.sha256, entry.mediaType, dataDir);
}

/** A picture that the person has chosen again. */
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
  // The name says that the copy is complete.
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
