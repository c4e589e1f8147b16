// Makes the attachments of a message readable for the agent: files that exist only on this page are saved into the
// session's folder, all others are named by their path.
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { toast } from "sonner";
import { getUnsavedText } from "../../../files/unsaved-drafts.ts";
import type { SentAttachment } from "../../../rules/message-parts.ts";
import { parentDirectory, uniqueNonEmptyStrings } from "../../../rules/paths.ts";
import { uiCopy } from "../../../rules/ui-copy.ts";
import { readAttachmentData } from "../../../state/attachment-data.ts";
import type { PendingAttachment } from "../../../state/composer.ts";
import { placeInSession } from "../../../state/placed-files.ts";
import { encodeBase64Text } from "./base64-text.ts";

export interface SavedAttachments {
  /** Names each file and its path, for the model. */
  fileReferenceBlock: string;
  attachments: SentAttachment[];
  /** The folders of files that stay where they are. */
  additionalDirectories: string[];
}

const NOTHING: SavedAttachments = { fileReferenceBlock: "", attachments: [], additionalDirectories: [] };

/** Null when the message can't be sent: the person has been told why, and nothing has changed. */
export async function saveAttachments(
  sessionId: string,
  workspace: AgentWorkspace | undefined,
  attachments: PendingAttachment[],
): Promise<SavedAttachments | null> {
  if (attachments.length === 0) return NOTHING;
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
  const lines = sent.map(({ filename, targetPath }) => `- ${filename}: ${targetPath}\n`);
  return {
    fileReferenceBlock: `<attached_files>\n${lines.join("")}</attached_files>\n\n`,
    attachments: sent,
    additionalDirectories: uniqueNonEmptyStrings(referenced.map((file) => parentDirectory(file.sourcePath!))),
  };
}

interface FileContent {
  file: PendingAttachment;
  /** In base64. */
  data: string;
}

/** A draft may have been edited since it was pasted, so its file is read again. */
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
    // The error was reported where the file was read.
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
  const saved = await placeInSession({ workspaceSlug, sessionId, files });
  // The answer has no ids: with one file missing, the others would get each other's names.
  if (saved.length !== files.length) throw new Error(`${saved.length} of ${files.length} files were saved`);
  return saved.map(({ filename, targetPath }, index) => toSent(contents[index]!.file, filename, targetPath));
}

function toSent({ mediaType, size }: PendingAttachment, filename: string, targetPath: string): SentAttachment {
  return { filename, mediaType, size, targetPath };
}
