// Rewinds a session to an earlier point, or starts a new one from there. A conversation is stored twice, as the
// transcript for people and as the agent loop's memory, and both must change together or not at all. So everything is
// prepared and checked first. The changes themselves are synchronous, so that no other work can come in between.

import { existsSync, rmSync, statSync, truncateSync } from "node:fs";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import type { ConversationFile } from "../agent-loop/session-branches.ts";
import { prepareBranch } from "./branch-thread.ts";
import type { CutReply } from "./branch-worker.ts";
import type { SessionFolders, SessionIndex } from "./session-store.ts";
import { isBound } from "./team-association.ts";
import { appendLines, transcriptPath } from "./transcripts.ts";

export interface BranchNeeds {
  index: SessionIndex;
  folders: SessionFolders;
  getAgentWorkspace(id: string): AgentWorkspace | undefined;
}

/**
 * The session goes on from this answer. `beforeChange` is called when everything is ready; it may refuse by throwing.
 * Tells how many messages the transcript still has.
 */
export async function rewindPiAgentSession(
  sessionId: string,
  assistantMessageUuid: string,
  beforeChange: () => void,
  needs: BranchNeeds,
): Promise<number> {
  const session = needs.index.getAgentSessionMeta(sessionId);
  if (!session) throw new Error("工作不存在");
  if (session.legacyTranscript) throw new Error("这是旧版本的工作，只能查看，不能回退；请新建一项工作继续");
  const reply = await prepareBranch({ kind: "rewind", uuid: assistantMessageUuid, ...cutJob(session, needs) });
  changeBoth(session, reply, { beforeChange, changes: { resumeAtMessageUuid: assistantMessageUuid } }, needs.index);
  console.log(`[Agent 会话] 消息已截断: sessionId=${sessionId}, 保留 ${reply.cut.messages} 条`);
  return reply.cut.messages;
}

/** Cuts the session back to just before a message of the user. */
export async function prepareEditedAgentMessage(sessionId: string, uuid: string, needs: BranchNeeds): Promise<void> {
  if (typeof uuid !== "string" || !uuid) throw new Error("用户消息ID无效");
  const session = needs.index.getAgentSessionMeta(sessionId);
  if (!session || session.legacyTranscript || isBound(session) || session.durablePending) {
    throw new Error("这项工作现在不能编辑以前的消息，请先结束任务，或新建一项工作继续");
  }
  const reply = await prepareBranch({ kind: "edit", uuid, ...cutJob(session, needs) });
  changeBoth(session, reply, { changes: { completedButUnconfirmed: false, resumeAtMessageUuid: uuid } }, needs.index);
}

function cutJob(session: AgentSessionMeta, needs: BranchNeeds) {
  const { id, piSessionFile: file, piEntryBindings: bindings = {} } = session;
  const memory = file && existsSync(file) ? { file, cwd: workingFolder(session, needs) } : undefined;
  return { transcript: transcriptPath(id), bindings, memory };
}

interface LastSteps {
  /** Called when everything is ready. It may throw to prevent the change. */
  beforeChange?(): void;
  changes?: Partial<AgentSessionMeta>;
}

/** A session without this begins anew, as if the agent had forgotten it. */
export const NO_MEMORY = { sdkSessionId: undefined, piSessionFile: undefined, piEntryBindings: undefined };

/** Changes the session's memory and its transcript. If the transcript can't be cut, the session keeps its old memory. */
function changeBoth(
  session: AgentSessionMeta,
  { branch, isForgotten, cut: { keep, size, writes } }: CutReply,
  { beforeChange, changes }: LastSteps,
  index: SessionIndex,
): void {
  const { id, sdkSessionId, piSessionFile, piEntryBindings, resumeAtMessageUuid } = session;
  const transcript = transcriptPath(id);
  try {
    beforeChange?.();
    const isChanged = index.getAgentSessionMeta(id)?.piSessionFile !== piSessionFile;
    if (isChanged || statSync(transcript).size !== size) throw new Error("这项工作刚刚有了变化，请再试一次");
    const memory = branch ? bindingsOf(session, branch) : isForgotten && NO_MEMORY;
    if (memory) index.updateAgentSessionMeta(id, { ...changes, ...memory });
    try {
      truncateSync(transcript, keep);
    } catch (error) {
      const before = { sdkSessionId, piSessionFile, piEntryBindings, resumeAtMessageUuid };
      if (memory) index.updateAgentSessionMeta(id, before);
      throw error;
    }
  } catch (error) {
    if (branch) rmSync(branch.file, { force: true });
    throw error;
  }
  if (writes.length > 0) noteWrites(transcript, writes);
}

/** Without this, pages would count the versions of these files anew. */
function noteWrites(transcript: string, writes: string[]): void {
  const note: SDKMessage = { type: "system", subtype: "files_left", writes, _createdAt: Date.now() };
  try {
    appendLines(transcript, [JSON.stringify(note)]);
  } catch (error) {
    console.warn("[Agent 会话] 无法记录保留的文件:", error);
  }
}

/** Keeps only the entry ids of messages that are still in the branch. */
export function bindingsOf(
  { piEntryBindings = {} }: AgentSessionMeta,
  { sdkSessionId, file, entryIds }: ConversationFile,
): Pick<AgentSessionMeta, "sdkSessionId" | "piSessionFile" | "piEntryBindings"> {
  const kept = Object.entries(piEntryBindings).filter(([, entryId]) => entryIds.has(entryId));
  return { sdkSessionId, piSessionFile: file, piEntryBindings: Object.fromEntries(kept) };
}

export function workingFolder(session: AgentSessionMeta, { folders, getAgentWorkspace }: BranchNeeds): string {
  const workspace = session.workspaceId ? getAgentWorkspace(session.workspaceId) : undefined;
  return folders.resolveAgentCwd(workspace, session.id, session.agentCwdMode) ?? process.cwd();
}
