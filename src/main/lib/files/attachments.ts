// The files of chat conversations: what people attach to messages, and images that tools have created. They are stored
// under random names, which the messages contain.
import { randomUUID } from "node:crypto";
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { extname, isAbsolute, join } from "node:path";
import type { AttachmentRecord, SaveAttachmentInput } from "@velmora/shared/types/chat.ts";
import {
  getAttachmentsDir,
  getConfigDir,
  getConversationAttachmentsDir,
  resolveAttachmentPath,
} from "../storage/config-paths.ts";
import { requireFolderName } from "../storage/folder-name.ts";
import { isPathWithinRoot, resolveGuardedRealPath } from "../storage/real-path.ts";

/** The limit for files that people attach, choose or drop, since they are read into memory. */
export const MAX_FILE_BYTES = 100 * 1024 * 1024;

const IMAGE_MIME_TYPES = ["image/png", "image/jpeg", "image/gif", "image/webp"];

/** Whether models accept this kind of picture. */
export function isImageAttachment(mediaType: string): boolean {
  return IMAGE_MIME_TYPES.includes(mediaType);
}

export function saveAttachment({ data, ...input }: SaveAttachmentInput): { attachment: AttachmentRecord } {
  if (estimateBytes(data) > MAX_FILE_BYTES) throw new Error(`文件 ${input.filename} 超过 100MB 大小限制，无法保存`);
  const bytes = Buffer.from(data, "base64");
  const attachment = newAttachment(input, bytes);
  writeFileSync(resolveAttachmentPath(attachment.localPath), bytes);
  return saved(attachment);
}

/** For large files, so that other work can go on while they are written. */
export async function saveAttachmentBytes(
  input: Omit<SaveAttachmentInput, "data">,
  bytes: Uint8Array,
): Promise<{ attachment: AttachmentRecord }> {
  const attachment = newAttachment(input, bytes);
  await writeFile(resolveAttachmentPath(attachment.localPath), bytes);
  return saved(attachment);
}

function newAttachment(
  { conversationId, filename, mediaType }: Omit<SaveAttachmentInput, "data">,
  { length: size }: Uint8Array,
): AttachmentRecord {
  getConversationAttachmentsDir(requireFolderName(conversationId));
  const id = randomUUID();
  return { id, filename, mediaType, localPath: `${conversationId}/${id}${extname(filename) || ".bin"}`, size };
}

function saved(attachment: AttachmentRecord): { attachment: AttachmentRecord } {
  console.log(`[附件服务] 已保存附件: ${attachment.localPath} (${attachment.size} 字节)`);
  return { attachment };
}

export function readAttachmentAsBase64(localPath: string): string {
  return readFileSync(findAttachment(localPath), "base64");
}

/** A relative path is inside the attachments folder. An absolute one may be anywhere in the data folder. */
export function findAttachment(localPath: string): string {
  const root = isAbsolute(localPath) ? getConfigDir() : getAttachmentsDir();
  const path = isAbsolute(localPath) ? localPath : join(root, localPath);
  if (!isPathWithinRoot(resolveGuardedRealPath(path), resolveGuardedRealPath(root))) {
    throw new Error(`附件路径不在安全目录内: ${localPath}`);
  }
  if (!existsSync(path)) throw new Error(`附件文件不存在: ${localPath}`);
  return path;
}

/** Never fails. Files outside the attachments folder aren't deleted. */
export function deleteAttachment(localPath: string): void {
  try {
    const root = getAttachmentsDir();
    const path = join(root, localPath);
    if (!existsSync(path) || !isPathWithinRoot(resolveGuardedRealPath(path), resolveGuardedRealPath(root))) return;
    rmSync(path);
    console.log(`[附件服务] 已删除附件: ${localPath}`);
  } catch (error) {
    console.warn(`[附件服务] 删除附件失败: ${localPath}`, error);
  }
}

/** Never fails. */
export function deleteConversationAttachments(conversationId: string): void {
  try {
    const folder = join(getAttachmentsDir(), requireFolderName(conversationId));
    if (!existsSync(folder)) return;
    rmSync(folder, { recursive: true });
    console.log(`[附件服务] 已删除对话附件目录: ${conversationId}`);
  } catch (error) {
    console.warn(`[附件服务] 删除对话附件目录失败: ${conversationId}`, error);
  }
}

/** The number of bytes that a base64 text stands for. */
export function estimateBytes(data: string): number {
  return data.length * 0.75;
}
