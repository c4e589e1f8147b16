// A run that an earlier process, or a failed attempt, left unfinished. The transcript gets a run's messages only at
// each result, so what such a run has shown since then is in its record alone.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { isFromPerson } from "@velmora/shared/utils/user-message.ts";
import type { OpenRecordOptions } from "../../adapters/record/record-file.ts";
import { isEntryOfReply, RunRecord, recordFolder } from "../../adapters/record/run-record.ts";
import { takeNotedChanges } from "../../files/changed-files.ts";
import { persistSDKMessages } from "../../run/active-run.ts";
import type { SessionIndex, SessionStore, SessionTranscripts } from "../../sessions/session-store.ts";
import { cutReplyOf } from "../../sessions/transcript-lines.ts";
import { getSdkSessionsDir } from "../../storage/config-paths.ts";

/**
 * Gives the run up. What it had shown is saved to the transcript, at its end or before `newerMessage`. Fails if the
 * record can't be opened or the messages can't be saved; the run can then be given up later.
 */
export function abortInterruptedRun(sessionId: string, sessions: SessionStore, newerMessage?: string): Promise<void> {
  return withPendingRecord(sessionId, async (record) => {
    saveShownMessages(sessionId, record, sessions, newerMessage);
    saveEntryBindings(sessionId, record, sessions);
    await record.abort();
  });
}

/**
 * Called at start, after a crash: saves what the interrupted runs had shown, so that people can see it before they
 * decide whether to resume them.
 */
export async function saveStepsOfInterruptedRuns(
  sessions: SessionTranscripts & Pick<SessionIndex, "listAgentSessions">,
): Promise<void> {
  for (const { id, durablePending } of sessions.listAgentSessions()) {
    if (!durablePending) continue;
    // Doesn't wait for an agent process that is still ending. The messages of its run are saved when it is resumed or
    // given up.
    await withPendingRecord(id, (record) => saveShownMessages(id, record, sessions), { waitMs: 0 }).catch((error) =>
      console.error(`[Agent 编排] 保存中断任务的步骤失败 (${id}):`, error),
    );
    markAsPaused(id, sessions);
    const files = await takeNotedChanges(changesNotePath(id));
    if (files.length > 0) persistSDKMessages(sessions, id, [{ type: "system", subtype: "files_changed", files }]);
  }
}

/** A killed run has left no result, so half of its answer would look like the whole. A failed one ends with its error. */
function markAsPaused(sessionId: string, transcripts: SessionTranscripts): void {
  for (const last of transcripts.latestMessages(sessionId)) {
    if (last.type === "system") continue;
    const isFailure = last.type === "assistant" && last.error;
    if (last.type === "result" || isFailure || isFromPerson(last)) return;
    const usage = { input_tokens: 0, output_tokens: 0 };
    const end = { type: "result", subtype: "paused", terminal_reason: "paused", usage } as const;
    persistSDKMessages(transcripts, sessionId, [{ ...end, _createdAt: last._createdAt }]);
    return;
  }
}

/**
 * The run has written the replies anew that a pause or a crash had cut off since its own message. A reply just before a
 * later message of the person stays, since it was cut off by that.
 */
export function removeCutReplies(sessionId: string, sessions: SessionTranscripts, ownMessageUuid?: string): void {
  const cut: string[] = [];
  let isBeforePerson = false;
  for (const message of sessions.latestMessages(sessionId)) {
    const isPerson = isFromPerson(message);
    if (isPerson && (!ownMessageUuid || message.uuid === ownMessageUuid)) break;
    if (message.uuid && !isBeforePerson && cutReplyOf(message) !== undefined) cut.push(message.uuid);
    isBeforePerson = isPerson;
  }
  for (const uuid of cut) sessions.removeSDKMessageByUuid(sessionId, uuid);
}

const notePath = (sessionId: string, name: string) => join(recordFolder(getSdkSessionsDir(), sessionId), name);
/** Where a run notes the files that it changes, since the transcript gets them only at its end. */
export const changesNotePath = (sessionId: string): string => notePath(sessionId, "changed-files.json");
/** Where it notes how long it has worked. */
export const workTimePath = (sessionId: string): string => notePath(sessionId, "worked-ms.txt");

async function withPendingRecord(
  sessionId: string,
  use: (record: RunRecord) => void | Promise<void>,
  options?: OpenRecordOptions,
): Promise<void> {
  const folder = recordFolder(getSdkSessionsDir(), sessionId);
  if (!existsSync(folder)) return;
  const record = await RunRecord.open(folder, options);
  try {
    if (record.pending()) await use(record);
  } finally {
    record.close();
  }
}

function saveShownMessages(
  sessionId: string,
  record: RunRecord,
  transcripts: SessionTranscripts,
  newerMessage?: string,
): void {
  const saved = transcripts.messagesSince(sessionId, record.pending()?.userMessageUuid);
  const known = new Set(saved.map((message) => message.uuid));
  const shown = record.savedMessages().map(({ message }) => message);
  // The record has no times. Without that of the request, these messages would seem to be from now.
  const _createdAt = saved[0]?._createdAt;
  const missing = shown.filter((message) => !known.has(message.uuid)).map((message) => ({ _createdAt, ...message }));
  persistSDKMessages(transcripts, sessionId, missing, { beforeMessage: newerMessage });
}

/**
 * Saves which entry of the agent loop's memory belongs to which message. Without that, the messages can't be edited or
 * rewound to. A run that ends normally reports this itself.
 */
function saveEntryBindings(sessionId: string, record: RunRecord, sessions: SessionStore): void {
  const session = sessions.getAgentSessionMeta(sessionId);
  if (!session?.piSessionFile || session.piSessionFile !== record.pending()?.sessionFile) return;
  const prompts = record.placedPrompts().map(({ uuid, entryId }) => [uuid, entryId]);
  const replies = record
    .savedMessages()
    .filter(isEntryOfReply)
    .flatMap(({ message, entryId }) => (message.uuid ? [[message.uuid, entryId]] : []));
  const piEntryBindings = { ...session.piEntryBindings, ...Object.fromEntries([...prompts, ...replies]) };
  sessions.updateAgentSessionMeta(sessionId, { piEntryBindings });
}
