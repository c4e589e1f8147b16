// Makes a message's attachments readable for the agent. Files that only exist on this page are saved in the session's
// folder, for all others the path is sent.
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { toast } from "sonner";
import { getUnsavedText } from "../../../files/unsaved-drafts.ts";
import type { SentAttachment } from "../../../rules/message-parts.ts";
import { parentDirectory, uniqueNonEmptyStrings } from "../../../rules/paths.ts";
import { uiCopy } from "../../../rules/ui-copy.ts";
import { readAttachmentData } from "../../../state/attachment-data.ts";
import type { PendingAttachment } from "../../../state/composer.ts";
import { encodeBase64Text } from "./base64-text.ts";

export interface SavedAttachments {
  /** The names and paths of all files, for the model. */
  fileReferenceBlock: string;
  attachments: SentAttachment[];
  /** The folders that contain the files that weren't copied. */
  additionalDirectories: string[];
}

/** `attachments` are the files to name, in the order of their names in the message. */
export function nameFiles(attachments: SentAttachment[], additionalDirectories: string[] = []): SavedAttachments {
  const lines = attachments.map(({ filename, targetPath }) => `- ${filename}: ${targetPath}\n`);
  const fileReferenceBlock = lines.length > 0 ? `<attached_files>\n${lines.join("")}</attached_files>\n\n` : "";
  return { fileReferenceBlock, attachments, additionalDirectories };
}

/**
 * Returns null if the message can't be sent. In this case the person has already been told, and nothing has changed.
 */
export async function saveAttachments(
  sessionId: string,
  workspace: AgentWorkspace | undefined,
  attachments: PendingAttachment[],
): Promise<SavedAttachments | null> {
  if (attachments.length === 0) return nameFiles([]);
  if (!workspace) {
    toast.warning("暂时无法发送附件", { description: uiCopy.attachmentNeedsWorkspace });
    return null;
  }
  const referenced = attachments.filter((file) => file.sourcePath && !file.isClipboardDraft);
  const onThisPage = attachments.filter((file) => !file.sourcePath);
  const drafts = attachments.filter((file) => file.sourcePath && file.isClipboardDraft);
  const contents = await readContents([...onThisPage, ...drafts]);
  if (!contents) return null;

  let saved: SentAttachment[];
  try {
    saved = await saveFiles(sessionId, workspace.slug, contents);
  } catch (error) {
    console.error("[AgentView] 保存附件到 session 失败:", error);
    toast.error("附件保存失败", { description: uiCopy.attachmentNotSaved });
    return null;
  }
  const sent = [...referenced.map((file) => toSent(file, file.filename, file.sourcePath!)), ...saved];
  return nameFiles(sent, uniqueNonEmptyStrings(referenced.map((file) => parentDirectory(file.sourcePath!))));
}

interface FileContent {
  file: PendingAttachment;
  /** In base64. */
  data: string;
}

/** Reads pasted texts from their files, because they may have been edited. */
async function readContents(files: PendingAttachment[]): Promise<FileContent[] | null> {
  const contents = await Promise.all(
    files.map(async (file) => ({
      file,
      data: await (file.sourcePath ? readDraft(file.sourcePath) : readPending(file)),
    })),
  );
  const lost = contents.filter(({ data }) => data === undefined).map(({ file }) => file);
  if (lost.length === 0) return contents as FileContent[];
  const advice = lost.some((file) => file.isClipboardDraft) ? "请移除后重新粘贴：" : "请移除后重新添加文件：";
  toast.error("附件数据已失效", { description: advice + lost.map((file) => file.filename).join("、") });
  return null;
}

async function readPending({ id }: PendingAttachment): Promise<string | undefined> {
  try {
    return await readAttachmentData(id);
  } catch {
    // The function that has read the file has already reported the error.
    return undefined;
  }
}

async function readDraft(path: string): Promise<string | undefined> {
  const edited = getUnsavedText(path);
  if (edited !== undefined) return encodeBase64Text(edited) || undefined;
  try {
    const file = await pageBridge.resolveAndReadFile(path, { candidateBasePaths: [parentDirectory(path)] });
    return file?.content ? encodeBase64Text(file.content) : undefined;
  } catch (error) {
    console.error("[AgentView] 读取剪贴板草稿失败:", error);
    return undefined;
  }
}

async function saveFiles(sessionId: string, workspaceSlug: string, contents: FileContent[]): Promise<SentAttachment[]> {
  if (contents.length === 0) return [];
  const files = contents.map(({ file, data }) => ({ filename: file.filename, data }));
  const saved = await pageBridge.saveFilesToAgentSession({ workspaceSlug, sessionId, files });
  // The answer has no ids. If one file were missing, the others would get wrong names.
  if (saved.length !== files.length) throw new Error(`${saved.length} of ${files.length} files were saved`);
  return saved.map(({ filename, targetPath }, index) => toSent(contents[index]!.file, filename, targetPath));
}

function toSent({ mediaType, size }: PendingAttachment, filename: string, targetPath: string): SentAttachment {
  return { filename, mediaType, size, targetPath };
}
