// The requests of plain chat that agent conversations use too: picking files, and reading and saving what was attached.

import { readFile } from "node:fs/promises";
import { extname, isAbsolute } from "node:path";
import type { FileFilter } from "../../host/host.ts";
import { extractTextFromAttachment } from "../lib/files/document-text.ts";
import { resolveFilePath } from "../lib/files/find-file.ts";
import { isUnder, readFileAccess } from "../lib/files/path-guard.ts";
import { readAttachmentAsBase64 } from "../lib/sessions/attachments.ts";
import { openFileDialog } from "../lib/sessions/file-pickers.ts";
import { getConfigDir } from "../lib/storage/config-paths.ts";
import { realPath } from "../lib/storage/real-path.ts";
import { replaceFile } from "../lib/storage/replace-file.ts";
import type { Handlers, IpcContext } from "./handlers.ts";

type ChatRequest = `chat:${"open-file-dialog" | "read-attachment" | "extract-attachment-text" | "save-image-as"}`;

const IMAGE_KINDS: Record<string, string> = {
  jpg: "JPEG",
  jpeg: "JPEG",
  png: "PNG",
  gif: "GIF",
  webp: "WebP",
  bmp: "BMP",
};

export function chatHandlers({ host, services: { guard } }: IpcContext): Handlers<ChatRequest> {
  async function readImage(path: string, access: unknown): Promise<Buffer> {
    const options = readFileAccess(access);
    if (!isAbsolute(path) || !options.sessionId) return Buffer.from(readAttachmentAsBase64(path), "base64");
    const found = await resolveFilePath(path, options.candidateBasePaths);
    const file = found && realPath(found);
    const roots = [getConfigDir(), ...guard.roots(options), guard.sessionFolder(options)];
    if (!file || !roots.some((root) => root && isUnder(file, root))) {
      throw new Error("图片不存在或不在当前会话的授权目录内");
    }
    return readFile(file);
  }

  return {
    "chat:open-file-dialog": ({ window }) => openFileDialog(host.dialogs, window),
    "chat:read-attachment": (_from, localPath) => readAttachmentAsBase64(localPath),
    "chat:extract-attachment-text": (_from, localPath) => extractTextFromAttachment(localPath),
    async "chat:save-image-as"({ window }, localPath, defaultPath, access) {
      const image = await readImage(localPath, access);
      const path = await host.dialogs.save({ defaultPath, filters: imageFilters(defaultPath) }, window);
      if (path) await replaceFile(path, image);
      return path !== null;
    },
  };
}

function imageFilters(filename: string): FileFilter[] {
  const extension = extname(filename).slice(1).toLowerCase();
  return [
    { name: `${IMAGE_KINDS[extension] ?? "Image"} 图片`, extensions: [extension || "png"] },
    { name: "所有文件", extensions: ["*"] },
  ];
}
