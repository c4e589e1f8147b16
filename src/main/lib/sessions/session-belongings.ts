// What a session has on the disk beside its record. By this table it is deleted with the session, and found if the
// program ended before that.
import { hash } from "node:crypto";
import { existsSync, readdirSync } from "node:fs";
import { rmdir } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { readConversations } from "../chat/conversation-index.ts";
import { OBSERVATIONS_FOLDER } from "../media/image-checkpoint.ts";
import { forgetMedia, MEDIA_FOLDER } from "../media/media-registry.ts";
import { QUEUE_ENDING } from "../run-queue/queue-file.ts";
import {
  getAgentDataDir,
  getAgentSessionsDir,
  getAgentWorkspacesDir,
  getConversationsDir,
  getSdkConfigDir,
} from "../storage/config-paths.ts";
import { discardFolder } from "../storage/discarded-folders.ts";
import { isFolderName } from "../storage/folder-name.ts";
import { removeTree } from "../storage/folder-trees.ts";
import { rmSyncWithRetry } from "../storage/fs-retry.ts";
import { DRAFTS_FOLDER } from "../workflow/record-folder.ts";
import { RUNS_FOLDER, runStore } from "../workflow/run-store.ts";
import { isSessionFolder } from "../workspaces/workspace-paths.ts";
import { type OwnMemory, ownMemoryOf, usersOfMemories } from "./session-memory.ts";

type OwnerOf = (name: string) => string | undefined;

/** One file or folder for each session. If it is named by the session's id, the first members are enough. */
export interface Belonging {
  /** In messages. */
  label: string;
  /**
   * In which part of the used space the person finds what is left over. The first two are for what was said: that is
   * also deleted if the session was put in the archive long ago.
   */
  category: "agent-sessions" | "sdk-config" | "workspaces";
  /** Its folder. Leftovers aren't looked for if one below the first is a link. */
  place(): readonly [string, ...string[]];
  /** It lies in the folders of that folder. */
  isSpread?: true;
  /** Of its files. Without an ending, it is a folder. */
  ending?: string;
  /** Its names without the ending. By default, the session's id. */
  names?(session: OwnMemory): readonly string[] | Promise<readonly string[]>;
  /**
   * Tells by a name the id or hash of its owner. By default, that is the name. What has no owner is never left over, so
   * this is needed if other things lie there too.
   */
  findOwners?(): OwnerOf | Promise<OwnerOf>;
  remove?(path: string): unknown;
  /** A first run writes it before the index contains the session. */
  comesFirst?: true;
  /** The parts of a leftover that stay. */
  keeps?: readonly string[];
}

const loadDrafts = async () => (await import("../workflow/drafts.ts")).drafts;

/** Of the retired runtime. */
export const RETIRED_TRANSCRIPTS: Belonging = {
  label: " SDK projects ",
  category: "sdk-config",
  place: () => [getSdkConfigDir(), "projects"],
  isSpread: true,
  ending: ".jsonl",
  names: ({ loopIds }) => loopIds,
  async remove(path) {
    await removeTree(path);
    await rmdir(dirname(path)).catch(() => {});
  },
};

export const BELONGINGS: readonly Belonging[] = [
  { label: "会话文件", category: "agent-sessions", place: () => [getAgentSessionsDir()], ending: ".jsonl" },
  RETIRED_TRANSCRIPTS,
  {
    label: " file-history ",
    category: "sdk-config",
    place: () => [getSdkConfigDir(), "file-history"],
    names: ({ loopIds }) => loopIds,
  },
  {
    label: " SDK sessions ",
    category: "sdk-config",
    place: () => [getSdkConfigDir(), "sessions", "durable"],
    comesFirst: true,
  },
  {
    label: " SDK sessions ",
    category: "sdk-config",
    place: () => [getSdkConfigDir(), "sessions"],
    ending: ".jsonl",
    names: ({ memories }) => memories,
    // The agent loop names its files after the time and its own id. Its error log is in the same folder.
    findOwners: () => (name) => /^\d{4}-\d\d-\d\dT[^_]*_(.+)$/.exec(name)?.[1],
    comesFirst: true,
  },
  {
    label: "项目配置目录",
    category: "workspaces",
    place: () => [getAgentWorkspacesDir()],
    isSpread: true,
    names: ({ id }) => [id].filter(isSessionFolder),
    findOwners: () => (name) => (isSessionFolder(name) ? name : undefined),
    // Plans and notes.
    keeps: [".context"],
  },
  { label: "排队消息", category: "workspaces", place: () => [getAgentSessionsDir()], ending: QUEUE_ENDING },
  {
    label: "工作流运行",
    category: "workspaces",
    place: () => [getAgentDataDir(), RUNS_FOLDER],
    names: ({ id }) => runStore.list(id).map((run) => run.id),
    findOwners: () => (name) => runStore.ownerOf(name),
  },
  {
    label: "工作流草案",
    category: "workspaces",
    place: () => [getAgentDataDir(), DRAFTS_FOLDER],
    ending: ".json",
    names: async ({ id }) => (await loadDrafts()).list(id).map((draft) => draft.id),
    async findOwners() {
      const drafts = await loadDrafts();
      return (name) => drafts.ownerOf(name);
    },
    remove: async (path) => (await loadDrafts()).remove(basename(path, ".json")),
  },
  {
    label: "素材记录",
    category: "workspaces",
    place: () => [getAgentDataDir(), MEDIA_FOLDER],
    ending: ".json",
    names: ({ id }) => [hash("sha256", id)],
    remove: forgetMedia,
  },
  {
    label: "图片说明",
    category: "workspaces",
    place: () => [getAgentDataDir(), OBSERVATIONS_FOLDER],
    names: ({ id }) => [hash("sha256", id)],
  },
  {
    label: "旁边的对话",
    category: "workspaces",
    place: () => [getConversationsDir()],
    ending: ".jsonl",
    names: ({ id }) => readConversations().flatMap((chat) => (chat.sessionId === id ? [chat.id] : [])),
    findOwners() {
      const sessions = new Map(readConversations().map(({ id, sessionId }) => [id, sessionId]));
      return (name) => sessions.get(name);
    },
    remove: async (path) => (await import("../chat/remove-chats.ts")).removeChat(basename(path, ".jsonl")),
  },
];

/** The folders in which it lies, as far as there are any. */
export function foldersOf({ place, isSpread }: Belonging): string[] {
  const folder = join(...place());
  if (!existsSync(folder)) return [];
  if (!isSpread) return [folder];
  const entries = readdirSync(folder, { withFileTypes: true });
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(folder, name));
}

/** Where this session has it, or would have it. */
export async function pathsOf(belonging: Belonging, session: OwnMemory): Promise<string[]> {
  const { ending = "", names = ({ id }) => [id] } = belonging;
  const folders = foldersOf(belonging);
  const own = folders.length > 0 ? await names(session) : [];
  return folders.flatMap((folder) => own.filter(isFolderName).map((name) => join(folder, name + ending)));
}

/** Only logs failures: the session's record is gone already. */
export async function removeBelongings(session: AgentSessionMeta, others: readonly AgentSessionMeta[]): Promise<void> {
  const own = ownMemoryOf(session, usersOfMemories(others));
  for (const belonging of BELONGINGS) {
    try {
      for (const path of await pathsOf(belonging, own)) {
        if (belonging.remove) await belonging.remove(path);
        else if (belonging.ending) rmSyncWithRetry(path, { force: true });
        else if (existsSync(path)) discardFolder(path);
      }
    } catch (error) {
      console.warn(`[Agent 会话] 删除${belonging.label}失败 (${session.id}):`, error);
    }
  }
}
