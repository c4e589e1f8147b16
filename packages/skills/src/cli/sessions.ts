// Finds the sessions of an account. It only reads: the program may be writing these files at the same moment.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { normalizePersistedSDKMessage, parseJsonlLenient, splitTranscriptLines } from "@velmora/session-core/read.ts";
import { PERSONAL_DEFAULT_AGENT_SESSION_TITLE } from "@velmora/shared/config/session-titles.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { holdsAllWords } from "@velmora/shared/utils/search-words.ts";
import { Problem } from "../shared/commands.ts";
import { toPath } from "../shared/files.ts";
import { splitTurns, type Turn } from "./turns.ts";

export interface Workspace {
  id: string;
  slug: string;
  name: string;
}

export type Session = Pick<AgentSessionMeta, "id" | "title"> &
  Partial<Pick<AgentSessionMeta, "createdAt" | "updatedAt">> & { workspace?: Workspace };

export function listWorkspaces(): Workspace[] {
  return readIndex<Workspace>("agent-workspaces.json", "workspaces");
}

export function listSessions(): Session[] {
  const workspaces = new Map(listWorkspaces().map((workspace) => [workspace.id, workspace]));
  const records = readIndex<AgentSessionMeta>("agent-sessions.json", "sessions");
  return records.map((record) => ({ ...record, workspace: workspaces.get(record.workspaceId ?? "") }));
}

export function isSession(name: string, sessions: readonly Session[]): boolean {
  return sessions.some(({ id }) => id === name) || (isId(name) && readIfPresent(transcriptOf(name)) !== undefined);
}

/** Whether nothing was said in the session yet. The program creates sessions before the first message. */
export function isUnused({ id, title }: Session): boolean {
  return title === PERSONAL_DEFAULT_AGENT_SESSION_TITLE && isId(id) && !readIfPresent(transcriptOf(id));
}

/**
 * Whether the session's file may contain the text. This is quick, and excludes most sessions without reading their
 * lines.
 */
export function mayHold({ id }: Session, text: string): boolean {
  return isId(id) && holdsAllWords(readIfPresent(transcriptOf(id)) ?? "", JSON.stringify(text).slice(1, -1));
}

const isId = (name: string) => /^[\w-][\w.-]*$/.test(name);
const transcriptOf = (id: string) => join("agent-sessions", `${id}.jsonl`);

/** Also by its title, if only one session has it. */
export function openSession(name: string): Session & { turns: Turn[] } {
  const sessions = listSessions();
  const named = sessions.filter(({ title }) => title === name);
  const id = named.length === 1 ? named[0]!.id : name;
  if (!isId(id)) throw new Problem(`“${id}”不是会话 ID。ID 是一个名称，不是路径。`);
  const record = sessions.find((session) => session.id === id);
  const transcript = readIfPresent(transcriptOf(id));
  if (!record && transcript === undefined) {
    throw new Problem(`没有会话 ${id}。用 "$VELMORA_CLI" session search 文字 按标题和内容查找。`);
  }
  const lines = parseJsonlLenient(splitTranscriptLines(transcript ?? ""), id);
  const titleOf = (wanted: string) => sessions.find((session) => session.id === wanted)?.title;
  const messages = lines.filter(isRecord).map(normalizePersistedSDKMessage);
  return { id, title: id, ...record, turns: splitTurns(messages, titleOf) };
}

/** If the index is damaged, its backup is read. Without either, the transcripts can still be read. */
function readIndex<Entry>(file: string, list: string): Entry[] {
  for (const name of [file, `${file}.bak`]) {
    const index = parseOrNothing(readIfPresent(name));
    if (isRecord(index) && Array.isArray(index[list])) return index[list].filter(isRecord) as Entry[];
  }
  return [];
}

function parseOrNothing(text: string | undefined): unknown {
  try {
    return text && JSON.parse(text);
  } catch {
    return undefined;
  }
}

function readIfPresent(name: string): string | undefined {
  const folder = process.env.VELMORA_CONFIG_DIR;
  if (!folder) throw new Problem("没有设置环境变量 VELMORA_CONFIG_DIR，找不到会话。请在Velmora的工作中运行这个命令。");
  try {
    return readFileSync(join(toPath(folder), name), "utf8");
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return undefined;
    throw error;
  }
}
