// Takes a session back to an earlier point, or lets a new one go on from there. A conversation exists twice, as the
// transcript that people see and as the agent loop's memory; both change together or not at all. So everything is checked
// first, and the changes themselves happen without a pause in which other work could come between.

import { existsSync } from "node:fs";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import type { ConversationFile, loadConversationBranches } from "../agent-loop/session-branches.ts";
import type { SessionFolders, SessionIndex } from "./session-store.ts";
import { isBound } from "./team-association.ts";
import { isReply, isStep, userTextOf } from "./transcript-lines.ts";
import { messagesOf, readTranscript, type TranscriptLine, transcriptPath, writeTranscript } from "./transcripts.ts";

export interface BranchNeeds {
  index: SessionIndex;
  folders: SessionFolders;
  getAgentWorkspace(id: string): AgentWorkspace | undefined;
  loadBranches: typeof loadConversationBranches;
}

/**
 * The session goes on from this answer. `beforeChange` is called when everything is ready; it may refuse by throwing.
 * Returns what is left of the transcript.
 */
export async function rewindPiAgentSession(
  sessionId: string,
  assistantMessageUuid: string,
  beforeChange: () => void,
  needs: BranchNeeds,
): Promise<SDKMessage[]> {
  const branches = await needs.loadBranches();
  beforeChange();
  const session = needs.index.getAgentSessionMeta(sessionId);
  if (!session) throw new Error("Agent 会话不存在");
  if (session.legacyTranscript) throw new Error("历史 Claude transcript 为只读，不能回退；请新建 Pi 会话继续");
  const entryId = session.piEntryBindings?.[assistantMessageUuid];
  if (!entryId) throw new Error("该 Pi 历史消息尚无 entry ID 映射，无法安全回退");
  const file = session.piSessionFile;
  if (!file || !existsSync(file)) throw new Error("未找到 Pi session artifact，无法安全回退");

  const lines = readTranscript(transcriptPath(sessionId));
  const position = lines.findIndex(({ message }) => message?.uuid === assistantMessageUuid);
  if (position < 0) {
    throw new Error(`[Agent 会话] 截断失败: 未找到 uuid=${assistantMessageUuid}, sessionId=${sessionId}`);
  }
  const branch = branches.upTo(file, workingFolder(session, needs), entryId);
  if (!branch) throw new Error("Pi 未能生成回退 session artifact");
  const next = lines.findIndex(({ message }, index) => index > position && !isStep(message));
  const kept = next < 0 ? lines : lines.slice(0, next);
  changeBoth(session, branch, kept, {}, needs.index);
  console.log(`[Agent 会话] 消息已截断: sessionId=${sessionId}, 保留 ${kept.length}/${lines.length} 条`);
  return messagesOf(kept);
}

/** Cuts the session back to just before a message of the user. */
export async function prepareEditedAgentMessage(sessionId: string, uuid: string, needs: BranchNeeds): Promise<void> {
  if (typeof uuid !== "string" || !uuid) throw new Error("用户消息ID无效");
  const branches = await needs.loadBranches();
  const session = needs.index.getAgentSessionMeta(sessionId);
  if (!session || session.legacyTranscript || isBound(session) || session.durablePending) {
    throw new Error("当前会话不能编辑历史消息，请先结束任务或在新对话继续");
  }
  const path = transcriptPath(sessionId);
  const lines = existsSync(path) ? readTranscript(path) : [];
  const position = lines.findIndex(({ message }) => message?.uuid === uuid);
  if (userTextOf(lines[position]?.message) === undefined) throw new Error("未找到可编辑的用户消息");
  // One that was stopped in its first second is not in the agent loop's memory: that is cut where it next knows something.
  const entryOf = (line?: SDKMessage) => session.piEntryBindings?.[line?.uuid ?? ""];
  const firstKnown = messagesOf(lines.slice(position)).find((line) => entryOf(line) || isReply(line));
  if (!firstKnown) return writeTranscript(path, lines.slice(0, position));
  const file = session.piSessionFile;
  if (!file || !existsSync(file)) throw new Error("未找到可编辑的用户消息");
  const entryId = firstKnown.type === "user" && entryOf(firstKnown);
  if (!entryId) throw new Error("该消息缺少原始上下文映射，不能安全编辑重发");

  const cwd = workingFolder(session, needs);
  if (!branches.isUserMessage(file, cwd, entryId)) throw new Error("消息映射不是用户输入，已取消编辑");
  const branch = branches.before(file, cwd, entryId);
  if (!branch) throw new Error("无法建立编辑分支");
  changeBoth(session, branch, lines.slice(0, position), { completedButUnconfirmed: false }, needs.index);
}

/** When the transcript can't be written, the session keeps its old memory. */
function changeBoth(
  session: AgentSessionMeta,
  branch: ConversationFile,
  lines: readonly TranscriptLine[],
  changes: Partial<AgentSessionMeta>,
  index: SessionIndex,
): void {
  const { id, sdkSessionId, piSessionFile, piEntryBindings } = session;
  index.updateAgentSessionMeta(id, { ...changes, ...bindingsOf(session, branch) });
  try {
    writeTranscript(transcriptPath(id), lines);
  } catch (error) {
    index.updateAgentSessionMeta(id, { sdkSessionId, piSessionFile, piEntryBindings });
    throw error;
  }
}

/** Only of messages that the branch holds. */
export function bindingsOf(
  { piEntryBindings = {} }: AgentSessionMeta,
  { sdkSessionId, file, hasEntry }: ConversationFile,
): Pick<AgentSessionMeta, "sdkSessionId" | "piSessionFile" | "piEntryBindings"> {
  const kept = Object.entries(piEntryBindings).filter(([, entryId]) => hasEntry(entryId));
  return { sdkSessionId, piSessionFile: file, piEntryBindings: Object.fromEntries(kept) };
}

export function workingFolder(session: AgentSessionMeta, { folders, getAgentWorkspace }: BranchNeeds): string {
  const workspace = session.workspaceId ? getAgentWorkspace(session.workspaceId) : undefined;
  return folders.resolveAgentCwd(workspace, session.id, session.agentCwdMode) ?? process.cwd();
}
