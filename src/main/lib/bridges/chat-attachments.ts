// Pictures and files from a chat: saved into the session's folder, and named to the agent.
import { writeFileSync } from "node:fs";
import { basename, extname, join, resolve } from "node:path";
import type { BridgeChatBinding } from "@velmora/shared/types/chat-bridges.ts";
import { headOf } from "@velmora/shared/utils/cut-text.ts";
import { fsErrorCode } from "../../../host/busy-files.ts";
import { pictureTypeOfBytes } from "../media/image-content-validation.ts";
import { numberedName } from "../sessions/dropped-files.ts";
import { getAgentSessionWorkspacePath } from "../storage/config-paths.ts";
import { isPathWithinRoot } from "../storage/real-path.ts";
import { getAgentWorkspace } from "../workspaces/workspace-index.ts";
import { createBridgeLog } from "./bridge-log.ts";
import { defuseTags } from "./chat-text.ts";

export const MAX_IMAGE_SIZE = 10 * 1024 * 1024;
/** The message for the agent if files come without text. */
export const LOOK_AT_FILES = "请查看上面附加的文件。";

/** File names may have 255 bytes, and a Chinese character takes three. */
const MAX_STEM_LENGTH = 66;
const MAX_EXTENSION_LENGTH = 16;

const SAFE_IMAGE_EXTENSIONS = ["png", "gif", "webp", "bmp", "svg"];

const log = createBridgeLog("Bridge 附件");

/** A downloaded file. Its name is from the sender and can't be trusted. */
export interface ReceivedAttachment {
  kind: "image" | "file";
  name: string;
  data: Buffer;
}

export interface BridgeAttachment {
  kind: "image" | "file";
  label: string;
  absolutePath: string;
}

/** Platforms send pictures without a name, so the extension is found from the content. */
export function receivedImage(hint: string, data: Buffer): ReceivedAttachment {
  return { kind: "image", name: `${hint}.${inferExtension(inferImageMediaType(data))}`, data };
}

export function inferImageMediaType(data: Buffer): string {
  return pictureTypeOfBytes(data) ?? "image/jpeg";
}

export function inferExtension(mediaType: string): string {
  const subtype = mediaType.split("/")[1]?.toLowerCase() ?? "";
  return SAFE_IMAGE_EXTENSIONS.includes(subtype) ? subtype : "jpg";
}

export function sanitizeFileName(name: string): string {
  const plain = basename(name)
    .replace(/[\p{Cc}\u2028\u2029]/gu, "")
    .replace(/[/\\:*?"<>|]/g, "_");
  if (/^[.\s]*$/.test(plain)) return "file";
  const extension = extname(plain);
  const stem = plain.slice(0, plain.length - extension.length);
  return headOf(stem, MAX_STEM_LENGTH) + headOf(extension, MAX_EXTENSION_LENGTH);
}

/**
 * Saves them into the session's folder. Those for which this fails, for instance because the disk is full, are left out, and
 * `tell` says so in the chat: the text that came with them is still a question.
 */
export async function saveAttachments(
  { workspaceId, sessionId }: Pick<BridgeChatBinding, "workspaceId" | "sessionId">,
  attachments: readonly ReceivedAttachment[],
  tell: (text: string) => Promise<void>,
): Promise<BridgeAttachment[]> {
  const workspace = getAgentWorkspace(workspaceId);
  const saved = attachments.flatMap((attachment) => {
    try {
      if (!workspace) throw new Error("找不到这项工作所在的项目");
      return [saveAttachment(workspace.slug, sessionId, attachment)];
    } catch (error) {
      log.error("保存附件失败:", error);
      return [];
    }
  });
  const lost = attachments.length - saved.length;
  if (lost > 0) {
    const notice = `⚠️ ${lost} 个附件没能保存，已跳过`;
    await tell(notice).catch((error) => log.error("发送提示失败:", error));
  }
  return saved;
}

/** If the name is taken, the new file gets a number. */
function saveAttachment(
  workspaceSlug: string,
  sessionId: string,
  { kind, name, data }: ReceivedAttachment,
): BridgeAttachment {
  const folder = getAgentSessionWorkspacePath(workspaceSlug, sessionId);
  for (let count = 0; ; count++) {
    const label = numberedName(sanitizeFileName(name), count);
    const absolutePath = join(folder, label);
    ensurePathWithin(absolutePath, folder);
    try {
      writeFileSync(absolutePath, data, { flag: "wx" });
    } catch (error) {
      if (fsErrorCode(error) === "EEXIST") continue;
      throw error;
    }
    log.info(`${kind === "image" ? "图片" : "文件"}已保存: ${data.length} bytes`);
    return { kind, label, absolutePath };
  }
}

function ensurePathWithin(path: string, folder: string): void {
  const [target, root] = [resolve(path), resolve(folder)];
  if (!isPathWithinRoot(target, root)) throw new Error(`路径穿越: ${target} 超出 ${root}`);
}

/** The block to put directly before the message's text. */
export function buildAttachedFilesBlock(files: readonly BridgeAttachment[]): string {
  if (files.length === 0) return "";
  const lines = files.map(({ label, absolutePath }) => defuseTags(`- ${label}: ${absolutePath}`));
  return `<attached_files>\n${lines.join("\n")}\n</attached_files>\n\n`;
}

/** Such as ["2 张图片", "1 个文件"]. */
export function countAttachments(attachments: readonly ReceivedAttachment[]): string[] {
  const images = attachments.filter(({ kind }) => kind === "image").length;
  const files = attachments.length - images;
  return [images > 0 && `${images} 张图片`, files > 0 && `${files} 个文件`].filter((part) => part !== false);
}

/** Puts pictures first. */
export function sortAttachments(attachments: readonly ReceivedAttachment[]): ReceivedAttachment[] {
  return attachments.toSorted((a, b) => Number(a.kind === "file") - Number(b.kind === "file"));
}
