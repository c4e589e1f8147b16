// The thread that prepares a branch of a conversation. It reads the transcript and the agent loop's memory, which takes
// seconds in a long session, and writes the new memory to a file of its own. The session itself isn't changed yet.
import { existsSync, readFileSync } from "node:fs";
import { parentPort, workerData } from "node:worker_threads";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { rewriteSourceToDest } from "@velmora/shared/utils/moved-folder.ts";
import {
  type ConversationBranches,
  type ConversationFile,
  loadConversationBranches,
} from "../agent-loop/session-branches.ts";
import { listWrites } from "../files/run-edits.ts";
import { followsReply, isReply, userTextOf } from "./transcript-lines.ts";
import { parseLine } from "./transcripts.ts";

/** The agent loop's memory of a session. */
interface Memory {
  file: string;
  cwd: string;
}

interface CutJob {
  transcript: string;
  /** Absent when its file is gone. */
  memory?: Memory;
  /** Message uuids and the ids of their entries in the agent loop's memory. */
  bindings: Record<string, string>;
}

export interface RewindJob extends CutJob {
  kind: "rewind";
  /** The answer after which the conversation is cut. */
  uuid: string;
}

export interface EditJob extends CutJob {
  kind: "edit";
  /** The user message that is removed, with all that follows it. */
  uuid: string;
}

export interface ForkJob extends Memory {
  kind: "fork";
  entryId: string;
  /** The new session's working folder. Paths into `sourceDir` become paths into `destDir`. */
  newCwd: string;
  sourceDir: string;
  destDir: string;
}

/** How many bytes of the transcript stay, and how many it had. */
export interface Cut {
  keep: number;
  size: number;
  messages: number;
  /** The files that the removed messages have written. They stay as they are. */
  writes: string[];
}

export interface CutReply {
  /** Absent if the memory stays as it is, because the removed messages never reached it, or is of no use any more. */
  branch?: ConversationFile;
  /** The memory only began after this place, as after a move to another workspace. The next run begins a new one. */
  isForgotten?: boolean;
  cut: Cut;
}

/** The thread's answer for each kind of job. */
export interface BranchReplies {
  rewind: CutReply;
  edit: CutReply;
  fork: { branch: ConversationFile };
}

export type BranchJob = RewindJob | EditJob | ForkJob;

interface Line {
  start: number;
  /** Absent if the line can't be read, which may happen after a crash. */
  message?: SDKMessage;
}

function rewind({ memory, transcript, uuid, bindings }: RewindJob, branches: ConversationBranches): CutReply {
  const { lines, cutAt } = readTranscript(transcript);
  const position = lines.findIndex(({ message }) => message?.uuid === uuid);
  const entryId = bindings[uuid];
  if (!entryId && (position < 0 || isRemembered(lines.slice(0, position), bindings))) {
    throw new Error("该 Pi 历史消息尚无 entry ID 映射，无法安全回退");
  }
  if (position < 0) throw new Error(`[Agent 会话] 截断失败: 未找到 uuid=${uuid}`);
  const next = lines.findIndex(({ message }, index) => index > position && !followsReply(message));
  const cut = cutAt(next < 0 ? lines.length : next);
  if (!entryId) return { isForgotten: true, cut };
  if (!memory) throw new Error("未找到 Pi session artifact，无法安全回退");
  const branch = branches.upTo(memory.file, memory.cwd, entryId);
  if (!branch) throw new Error("Pi 未能生成回退 session artifact");
  return { branch, cut };
}

const isRemembered = (lines: readonly Line[], bindings: Record<string, string>) =>
  lines.some(({ message }) => bindings[message?.uuid ?? ""]);

function edit({ memory, transcript, uuid, bindings }: EditJob, branches: ConversationBranches): CutReply {
  const { lines, cutAt } = readTranscript(transcript);
  const position = lines.findIndex(({ message }) => message?.uuid === uuid);
  if (userTextOf(lines[position]?.message) === undefined) throw new Error("未找到可编辑的用户消息");
  // A message that was stopped in its first second isn't in the agent loop's memory. So the memory is cut at the next
  // message that is.
  const entryOf = (line?: SDKMessage) => bindings[line?.uuid ?? ""];
  const later = lines.slice(position).flatMap(({ message }) => message ?? []);
  const firstKnown = later.find((line) => entryOf(line) || isReply(line));
  if (!firstKnown) return { cut: cutAt(position) };
  const entryId = firstKnown.type === "user" && entryOf(firstKnown);
  if (!entryId && !isRemembered(lines.slice(0, position), bindings)) return { isForgotten: true, cut: cutAt(position) };
  if (!memory) throw new Error("未找到可编辑的用户消息");
  if (!entryId) throw new Error("该消息缺少原始上下文映射，不能安全编辑重发");
  const { file, cwd } = memory;
  if (!branches.isUserMessage(file, cwd, entryId)) throw new Error("消息映射不是用户输入，已取消编辑");
  const branch = branches.before(file, cwd, entryId);
  if (!branch) throw new Error("无法建立编辑分支");
  return { branch, cut: cutAt(position) };
}

function fork(job: ForkJob, branches: ConversationBranches): BranchReplies["fork"] {
  const { file, cwd, entryId, newCwd, sourceDir, destDir } = job;
  const branch = branches.upTo(file, cwd, entryId);
  if (!branch) throw new Error("Pi 未能生成分叉 session artifact");
  const copy = branches.copy(branch.file, newCwd, (text) => rewriteSourceToDest(text, sourceDir, destDir));
  if (!copy) throw new Error("Pi 分叉 artifact 校验失败");
  return { branch: copy };
}

function readTranscript(path: string): { lines: Line[]; cutAt(index: number): Cut } {
  const text = existsSync(path) ? readFileSync(path) : Buffer.alloc(0);
  const lines: Line[] = [];
  for (let start = 0; start < text.length; ) {
    const feed = text.indexOf("\n", start);
    const end = feed < 0 ? text.length : feed;
    const line = text.toString("utf8", start, end);
    if (line.trim() !== "") lines.push({ start, message: parseLine(line) });
    start = end + 1;
  }
  return {
    lines,
    cutAt: (index) => ({
      keep: lines[index]?.start ?? text.length,
      size: text.length,
      messages: lines.slice(0, index).filter(({ message }) => message).length,
      writes: listWrites(lines.slice(index).flatMap(({ message }) => message ?? [])),
    }),
  };
}

const { agentDir, job } = workerData as { agentDir: string; job: BranchJob };
const branches = await loadConversationBranches(agentDir);
parentPort!.postMessage(
  job.kind === "rewind" ? rewind(job, branches) : job.kind === "edit" ? edit(job, branches) : fork(job, branches),
);
