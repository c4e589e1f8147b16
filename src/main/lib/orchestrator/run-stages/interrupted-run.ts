// A run that an earlier process, or a failed attempt, left unfinished. What it had shown is in its record alone, since a
// transcript gets a run's messages at each result.
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { OpenRecordOptions } from "../../adapters/record/record-file.ts";
import { RunRecord, recordFolder } from "../../adapters/record/run-record.ts";
import { persistSDKMessages } from "../../run/active-run.ts";
import type { SessionStore, SessionTranscripts } from "../../sessions/session-store.ts";
import { getSdkConfigDir } from "../../storage/config-paths.ts";

/**
 * Gives it up; what it had shown stays in the transcript, at its end or before a newer message. Fails when the record can't
 * be opened, or when what it holds can't be saved. The run can then be given up later.
 */
export function abortInterruptedRun(sessionId: string, sessions: SessionStore, newerMessage?: string): Promise<void> {
  return withPendingRecord(sessionId, async (record) => {
    saveShownMessages(sessionId, record, sessions, newerMessage);
    saveEntryBindings(sessionId, record, sessions);
    await record.abort();
  });
}

/** For the start after a crash: whoever decides whether a run goes on must see what it has done so far. */
export async function saveStepsOfInterruptedRuns(sessions: SessionStore): Promise<void> {
  for (const { id, durablePending } of sessions.listAgentSessions()) {
    if (!durablePending) continue;
    // The start waits for no agent process that is still ending. Its steps come when the run is resumed or given up.
    await withPendingRecord(id, (record) => saveShownMessages(id, record, sessions), { waitMs: 0 }).catch((error) =>
      console.error(`[Agent 编排] 保存中断任务的步骤失败 (${id}):`, error),
    );
  }
}

async function withPendingRecord(
  sessionId: string,
  use: (record: RunRecord) => void | Promise<void>,
  options?: OpenRecordOptions,
): Promise<void> {
  const folder = recordFolder(join(getSdkConfigDir(), "sessions"), sessionId);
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
  const missing = shown.filter((message) => !known.has(message.uuid));
  persistSDKMessages(transcripts, sessionId, missing, { beforeMessage: newerMessage });
}

/** A run that comes to its end tells them itself. Without them its messages can't be edited or gone back to. */
function saveEntryBindings(sessionId: string, record: RunRecord, sessions: SessionStore): void {
  const session = sessions.getAgentSessionMeta(sessionId);
  if (!session?.piSessionFile || session.piSessionFile !== record.pending()?.sessionFile) return;
  const prompts = record.placedPrompts().map(({ uuid, entryId }) => [uuid, entryId]);
  const replies = record
    .savedMessages()
    .flatMap(({ message, entryId }) =>
      message.type === "assistant" && message.uuid && !message.parent_tool_use_id ? [[message.uuid, entryId]] : [],
    );
  const piEntryBindings = { ...session.piEntryBindings, ...Object.fromEntries([...prompts, ...replies]) };
  sessions.updateAgentSessionMeta(sessionId, { piEntryBindings });
}
