// The requests of plain chat: conversations, their messages and replies. Agent conversations use those about attached files too.

import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { extname, isAbsolute, join, sep } from "node:path";
import type { ChatRequests } from "@velmora/shared/channels/chat.ts";
import type { FileFilter, HostWindow } from "../../host/host.ts";
import { isUnder, readFileAccess } from "../lib/access/path-guard.ts";
import {
  createConversation,
  listConversations,
  toggleArchiveConversation,
  togglePinConversation,
  updateConversationMeta,
} from "../lib/chat/conversation-index.ts";
import {
  deleteConversation,
  deleteMessage,
  getConversationMessages,
  getRecentMessages,
  searchConversationMessages,
  truncateMessagesFrom,
} from "../lib/chat/conversation-messages.ts";
import { migrateChatToAgentSession } from "../lib/chat/move-to-agent.ts";
import { runReply, stopGeneration } from "../lib/chat/running-replies.ts";
import { deleteAttachment, readAttachmentAsBase64, saveAttachment } from "../lib/files/attachments.ts";
import { extractTextFromAttachment } from "../lib/files/document-text.ts";
import { resolveFilePath } from "../lib/files/find-file.ts";
import { openFileDialog } from "../lib/sessions/file-pickers.ts";
import { getConfigDir } from "../lib/storage/config-paths.ts";
import { resourcesFolder } from "../lib/storage/installation-paths.ts";
import { realPath } from "../lib/storage/real-path.ts";
import { replaceFile } from "../lib/storage/replace-file.ts";
import type { Handlers, IpcContext } from "./handlers.ts";

type ChatRequest = keyof ChatRequests | "agent:migrate-chat-to-agent";

const loadService = () => import("../lib/chat/chat-service.ts");
const loadTitles = () => import("../lib/chat/chat-title.ts");
const loadTutorial = () => import("../lib/chat/tutorial.ts");

const IMAGE_KINDS: Record<string, string> = {
  jpg: "JPEG",
  jpeg: "JPEG",
  png: "PNG",
  gif: "GIF",
  webp: "WebP",
};

export function chatHandlers({ host, services: { guard, agents } }: IpcContext): Handlers<ChatRequest> {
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

  async function saveAs(bytes: Buffer, defaultPath: string, kinds: Record<string, string>, window: HostWindow) {
    const path = await host.dialogs.save({ defaultPath, filters: imageFilters(defaultPath, kinds) }, window);
    if (path) await replaceFile(path, bytes);
    return path !== null;
  }

  return {
    "chat:list-conversations": () => listConversations(),
    "chat:create-conversation": (_from, title, modelId, channelId) => createConversation(title, modelId, channelId),
    "chat:update-title": (_from, id, title) => updateConversationMeta(id, { title }),
    "chat:update-conversation-model": (_from, id, modelId, channelId) =>
      updateConversationMeta(id, { modelId, channelId }),
    "chat:update-context-dividers": (_from, id, contextDividers) => updateConversationMeta(id, { contextDividers }),
    "chat:toggle-pin": (_from, id) => togglePinConversation(id),
    "chat:toggle-archive": (_from, id) => toggleArchiveConversation(id),
    async "chat:delete-conversation"(_from, id) {
      // A reply that ended later would bring its file back.
      await stopGeneration(id);
      deleteConversation(id);
    },
    "chat:get-tutorial-content": async () => (await loadTutorial()).getTutorialContent(),
    "chat:create-welcome-conversation": async () => (await loadTutorial()).createWelcomeConversation(),
    "agent:migrate-chat-to-agent": (_from, id, sessionId) => migrateChatToAgentSession(agents.sessions, id, sessionId),

    "chat:get-messages": (_from, id) => getConversationMessages(id),
    "chat:get-recent-messages": (_from, id, limit) => getRecentMessages(id, limit),
    "chat:search-messages": (_from, query) => searchConversationMessages(query),
    "chat:delete-message": (_from, id, messageId) => deleteMessage(id, messageId),
    "chat:truncate-messages-from": (_from, id, messageId, keepsFiles) =>
      truncateMessagesFrom(id, messageId, keepsFiles),

    "chat:send-message": ({ page }, input) =>
      runReply(input.conversationId, async (signals) => (await loadService()).sendMessage(input, page, signals)),
    "chat:stop-generation": (_from, id) => void stopGeneration(id),
    "chat:generate-title": async (_from, input) => (await loadTitles()).generateTitle(input),

    "chat:save-attachment": (_from, input) => saveAttachment(input),
    "chat:delete-attachment": (_from, localPath) => deleteAttachment(localPath),
    "chat:open-file-dialog": ({ window }) => openFileDialog(host.dialogs, window),
    "chat:read-attachment": (_from, localPath) => readAttachmentAsBase64(localPath),
    "chat:extract-attachment-text": (_from, localPath) => extractTextFromAttachment(localPath),
    "chat:save-image-as": async ({ window }, localPath, defaultPath, access) =>
      saveAs(await readImage(localPath, access), defaultPath, { ...IMAGE_KINDS, bmp: "BMP" }, window),
    "chat:save-resource-file-as": async ({ window }, relativePath, defaultPath) =>
      saveAs(await readResource(relativePath), defaultPath, IMAGE_KINDS, window),
  };
}

function readResource(relativePath: string): Promise<Buffer> {
  const path = join(resourcesFolder(), relativePath);
  if (!path.startsWith(join(resourcesFolder(), sep))) throw new Error("Path traversal not allowed");
  if (!existsSync(path)) throw new Error(`Resource not found: ${relativePath}`);
  return readFile(path);
}

function imageFilters(filename: string, kinds: Record<string, string>): FileFilter[] {
  const extension = extname(filename).slice(1).toLowerCase();
  return [
    { name: `${kinds[extension] ?? "Image"} 图片`, extensions: [extension || "png"] },
    { name: "所有文件", extensions: ["*"] },
  ];
}
