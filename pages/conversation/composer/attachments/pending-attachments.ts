// The files above the composer that will be sent with the next message. The content of those without a path is stored
// separately, and the previews of pictures have object URLs that must be revoked.
import type { FilePickResult, LargeFileRef } from "@velmora/shared/types/files.ts";
import type { Store } from "jotai/vanilla";
import { toast } from "sonner";
import {
  formatFileList,
  isImageMediaType,
  MAX_ATTACHMENT_BYTES,
  readFileAsBase64,
} from "../../../rendering/parts/attachment-files.ts";
import { getIpcErrorMessage } from "../../../rules/errors.ts";
import { keepAttachmentData, pendingAttachmentData, readAttachmentData } from "../../../state/attachment-data.ts";
import { type PendingAttachment, sessionPendingAttachmentsAtomFamily } from "../../../state/composer.ts";
import { releaseAttachments } from "../../sending/composer-content.ts";
import { decodeBase64Text, encodeBase64Text } from "./base64-text.ts";
import { createClipboardFile, uniqueAttachmentName } from "./clipboard-file.ts";
import { attachPath } from "./session-attachments.ts";

type NewAttachment = Omit<PendingAttachment, "id"> & { /** In base64. */ data?: string | Promise<string> };

/** Returns the attachment's id. */
function add(store: Store, sessionId: string, { data, ...attachment }: NewAttachment): string {
  const id = crypto.randomUUID();
  if (data !== undefined) keepContent(id, attachment.filename, data);
  store.set(sessionPendingAttachmentsAtomFamily(sessionId), (present) => {
    const filename = uniqueAttachmentName(
      attachment.filename,
      present.map((other) => other.filename),
    );
    return [...present, { ...attachment, id, filename }];
  });
  return id;
}

/** Stores the content, so that it is still available after the window was closed and opened again. */
export function keepContent(id: string, filename: string, data: string | Promise<string>): void {
  keepAttachmentData(id, data).catch((error) => {
    console.error("[AgentView] 附件没能存下来:", error);
    toast.warning(`附件只能保留到窗口关闭，请先发送：${filename}`);
  });
}

const NO_PATH = "以下文件超过 100MB 且无法取得本地路径，已跳过：";
const BY_PATH = "已将大文件作为附加文件引用：";

const tell = (show: (text: string) => unknown, text: string, names: readonly string[]) =>
  names.length > 0 && show(text + formatFileList(names));

/**
 * Adds pasted or dropped files. They are sent with the message even if it is sent before they have been read. Large
 * files aren't read: if their path is known, it is sent instead.
 */
export async function addAttachmentFiles(
  store: Store,
  sessionId: string,
  files: readonly File[],
  paths: ReadonlyMap<File, string> = new Map(),
): Promise<void> {
  const [byPath, skipped, failed]: [string[], string[], string[]] = [[], [], []];
  const addOne = async (file: File) => {
    const { name: filename, size } = file;
    const mediaType = file.type || "application/octet-stream";
    const describe = () => ({
      filename,
      size,
      mediaType,
      previewUrl: isImageMediaType(mediaType) ? URL.createObjectURL(file) : undefined,
    });
    const sourcePath = paths.get(file);
    let id: string | undefined;
    try {
      if (size <= MAX_ATTACHMENT_BYTES) {
        const data = readFileAsBase64(file);
        id = add(store, sessionId, { ...describe(), data });
        await data;
      } else if (sourcePath) {
        await attachPath(store, sessionId, sourcePath, "file");
        add(store, sessionId, { ...describe(), sourcePath });
        byPath.push(filename);
      } else {
        skipped.push(filename);
      }
    } catch (error) {
      console.error("[AgentView] 添加附件失败:", error);
      failed.push(filename);
      const unread = store.get(sessionPendingAttachmentsAtomFamily(sessionId)).find((other) => other.id === id);
      if (unread) removePendingAttachment(store, sessionId, unread);
    }
  };
  await Promise.all(files.map(addOne));
  tell(toast.success, BY_PATH, byPath);
  tell(toast.error, NO_PATH, skipped);
  tell(toast.error, "以下文件无法读取，已跳过：", failed);
}

/** Lets the person choose files in the system's dialog. */
export async function pickAttachmentFiles(store: Store, sessionId: string): Promise<void> {
  let picked: FilePickResult;
  try {
    picked = await pageBridge.openFileDialog();
  } catch (error) {
    console.error("[AgentView] 文件选择对话框失败:", error);
    toast.error("没能打开文件选择", { description: getIpcErrorMessage(error, "请稍后再试") });
    return;
  }
  const { files, largeFiles = [], skippedFiles = [] } = picked;
  for (const { filename, mediaType, size, data } of files) {
    const previewUrl = isImageMediaType(mediaType) ? `data:${mediaType};base64,${data}` : undefined;
    add(store, sessionId, { filename, mediaType, size, data, previewUrl });
  }
  await attachLargeFiles(store, sessionId, largeFiles);
  tell(
    toast.warning,
    "以下文件无法读取，已跳过：",
    skippedFiles.map((file) => file.filename),
  );
}

async function attachLargeFiles(store: Store, sessionId: string, files: readonly LargeFileRef[]): Promise<void> {
  const [attached, failed]: [string[], string[]] = [[], []];
  for (const { filename, mediaType, size, path } of files) {
    try {
      await attachPath(store, sessionId, path, "file");
      add(store, sessionId, { filename, mediaType, size, sourcePath: path });
      attached.push(filename);
    } catch (error) {
      console.error("[AgentView] 附加大文件失败:", error);
      failed.push(filename);
    }
  }
  tell(toast.success, BY_PATH, attached);
  tell(toast.error, "以下文件附加失败，已跳过：", failed);
}

/**
 * Restores the attachments that were in the composer when the page was closed. Pictures get their previews again, and
 * files that no longer exist are removed.
 */
export async function findEarlierAttachments(store: Store, sessionId: string): Promise<void> {
  const cell = sessionPendingAttachmentsAtomFamily(sessionId);
  const earlier = store.get(cell).filter((attachment) => attachment.isFromEarlier);
  const paths = earlier.flatMap(({ sourcePath }) => sourcePath ?? []);
  const found = new Map<string, PendingAttachment>();
  const restored: string[] = [];
  try {
    const { files } = await pageBridge.checkPathsType(paths);
    for (const { isFromEarlier: _, sourcePath, isClipboardDraft, ...attachment } of earlier) {
      const { id, filename, mediaType } = attachment;
      if (sourcePath && files.includes(sourcePath)) {
        found.set(id, { ...attachment, sourcePath, isClipboardDraft });
        continue;
      }
      // A pasted text that was opened is a temporary file, which is deleted at the next start.
      const data = sourcePath && !isClipboardDraft ? undefined : await readAttachmentData(id);
      if (data === undefined) continue;
      if (isClipboardDraft) restored.push(filename);
      const isPicture = isImageMediaType(mediaType);
      found.set(id, { ...attachment, ...(isPicture && { previewUrl: `data:${mediaType};base64,${data}` }) });
    }
  } catch (error) {
    console.error("[AgentView] 没能找回附件:", error);
    return;
  }
  store.set(cell, (present) =>
    present.flatMap((attachment) => (attachment.isFromEarlier ? (found.get(attachment.id) ?? []) : attachment)),
  );
  const lost = earlier.filter(({ id }) => !found.has(id)).map(({ filename }) => filename);
  tell(toast.warning, "以下附件已经找不到，从输入框移除了：", lost);
  tell(toast.info, "以下附件恢复为粘贴时的文本：", restored);
}

/** A long text isn't inserted into the message, but attached as a file. */
export function attachLongPaste(store: Store, sessionId: string, text: string): void {
  const taken = store.get(sessionPendingAttachmentsAtomFamily(sessionId)).map((file) => file.filename);
  const file = createClipboardFile(text, taken);
  add(store, sessionId, { ...file, data: encodeBase64Text(text) });
  toast.success("已将超长文本转为附件", { description: `${file.filename}，点击附件可预览编辑。` });
}

/**
 * Writes a pasted text to a temporary file, so that the person can edit it. The file is read again when the message is
 * sent.
 */
export async function writeClipboardDraft(
  store: Store,
  sessionId: string,
  { id, filename, sourcePath }: PendingAttachment,
): Promise<string | undefined> {
  if (sourcePath) return sourcePath;
  try {
    const data = await readAttachmentData(id);
    if (data === undefined) return undefined;
    const path = await pageBridge.writeClipboardPreview(filename, decodeBase64Text(data));
    store.set(sessionPendingAttachmentsAtomFamily(sessionId), (present) =>
      present.map((other) => (other.id === id ? { ...other, sourcePath: path, isClipboardDraft: true } : other)),
    );
    pendingAttachmentData.delete(id);
    return path;
  } catch (error) {
    console.error("[AgentView] clipboard 预览写入失败:", error);
    toast.error("没能打开这段文本", { description: getIpcErrorMessage(error, "它仍会随消息发送。") });
    return undefined;
  }
}

export async function pickAttachmentFolder(store: Store, sessionId: string): Promise<void> {
  try {
    const folder = await pageBridge.openFolderDialog();
    if (!folder) return;
    await attachPath(store, sessionId, folder.path, "folder");
    toast.success(`已附加文件夹：${folder.name}`);
  } catch (error) {
    console.error("[AgentView] 附加文件夹失败:", error);
    toast.error("附加文件夹失败", { description: getIpcErrorMessage(error, "请稍后再试") });
  }
}

/** Replaces a picture with its edited version. */
export function replaceWithEditedImage(store: Store, sessionId: string, id: string, dataUrl: string): void {
  const cell = sessionPendingAttachmentsAtomFamily(sessionId);
  const old = store.get(cell).find((attachment) => attachment.id === id);
  const edited = readEditedImage(dataUrl);
  if (!old || !edited) return;
  const { data, ...picture } = edited;
  releaseAttachments([old]);
  const filename = `${old.filename.replace(/\.[^.]*$/, "")}_edited.png`;
  keepContent(id, filename, data);
  store.set(cell, (present) => present.map((other) => (other.id === id ? { ...picture, id, filename } : other)));
}

/** Attaches the edited version of a picture from a sent message to the next message. */
export function attachEditedImage(store: Store, sessionId: string, dataUrl: string): void {
  const edited = readEditedImage(dataUrl);
  if (edited) add(store, sessionId, { ...edited, filename: `edited_image_${Date.now()}.png` });
}

function readEditedImage(dataUrl: string) {
  const data = dataUrl.split(",")[1];
  return data && { data, mediaType: "image/png", size: Math.round(data.length * 0.75), previewUrl: dataUrl };
}

export function removePendingAttachment(store: Store, sessionId: string, attachment: PendingAttachment): void {
  releaseAttachments([attachment]);
  store.set(sessionPendingAttachmentsAtomFamily(sessionId), (present) =>
    present.filter((other) => other.id !== attachment.id),
  );
}
