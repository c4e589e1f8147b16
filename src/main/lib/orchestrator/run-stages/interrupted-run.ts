// Gives up a run that an earlier process, or a failed attempt, left unfinished. What it had already shown stays in the
// transcript.
import { existsSync } from "node:fs";
import { join } from "node:path";
import { durableFolder, PiDurableRun } from "../../adapters/record/durable-run.ts";
import type { SessionTranscripts } from "../../sessions/session-store.ts";
import { getSdkConfigDir } from "../../storage/config-paths.ts";
import { persistSDKMessages } from "./active-run.ts";

/** Fails when the record can't be opened, or when what it holds can't be saved. The run can then be given up later. */
export async function abortInterruptedRun(sessionId: string, transcripts: SessionTranscripts): Promise<void> {
  const folder = durableFolder(join(getSdkConfigDir(), "sessions"), sessionId);
  if (!existsSync(folder)) return;
  const record = await PiDurableRun.open(folder);
  try {
    if (!record.pending()) return;
    const known = new Set(transcripts.getAgentSessionSDKMessages(sessionId).map((message) => message.uuid));
    const kept = record.savedMessages().map(({ message }) => message);
    persistSDKMessages(
      transcripts,
      sessionId,
      kept.filter((message) => !known.has(message.uuid)),
    );
    await record.abort();
  } finally {
    record.close();
  }
}
