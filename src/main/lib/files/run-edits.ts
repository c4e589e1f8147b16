// Finds in the transcript what a session's last run has done to a file: when the run began, and what the text was
// before. So changes can be shown even if Git doesn't know them.
import { basename } from "node:path";
import { setImmediate } from "node:timers/promises";
import type { SDKMessage, SDKUserMessage } from "@velmora/shared/types/agent-message.ts";
import type { WrittenFile } from "@velmora/shared/types/files.ts";
import { HALTED } from "@velmora/shared/utils/tool-results.ts";
import { isFromPerson } from "@velmora/shared/utils/user-message.ts";
import { realPath } from "../storage/real-path.ts";
import { undoPatch } from "./undo-patch.ts";

export interface RunOnFile {
  startedAt: number;
  /** Undoes the run's edits in the present text. Changes that others have made since stay, as far as possible. */
  textBefore(text: string): string;
  /** Whether that undoes all that the run has done. Commands don't say what they change. */
  isKnown: boolean;
}

const MESSAGES_AT_ONCE = 50;

interface Edit {
  writtenFile?: WrittenFile;
  patch?: string;
}

/**
 * Finds the last run that has changed the file. `path` must be a real path. A long transcript doesn't block other work.
 */
export async function findRunOnFile(newestFirst: Iterable<SDKMessage>, path: string): Promise<RunOnFile | undefined> {
  const isFile = (other: string) => basename(other) === basename(path) && (realPath(other) ?? other) === path;
  const isPlan = /[/\\]\.context[/\\]plan[/\\]/.test(path);
  const edits: Edit[] = [];
  let isNew = false;
  let isChanged = false;
  let leftAt: number | undefined;
  let earliest: SDKMessage | undefined;
  let count = 0;
  for (const message of newestFirst) {
    if (++count % MESSAGES_AT_ONCE === 0) await setImmediate();
    // A message that a person adds during a run doesn't begin a new one.
    if (earliest && endsRun(message) && isFromPerson(earliest) && isChanged) break;
    // A corrected plan is compared with the one that was sent back.
    if (isPlan && edits.length > 0 && sentPlanBack(message)) {
      isNew = false;
      break;
    }
    earliest = message;
    const edit = message.type === "user" && readEdit(message);
    if (edit && isFile(edit.writtenFile!.path)) edits.push(edit);
    const record = message.type === "system" ? message.files?.find((file) => isFile(file.path)) : undefined;
    isNew ||= record?.isNew === true;
    leftAt ??= record?.updatedAt;
    isChanged ||= record !== undefined || edits.length > 0;
  }
  if (!isChanged) return undefined;
  return {
    startedAt: earliest?._createdAt ?? 0,
    textBefore: (text) => (isNew ? "" : edits.reduce(takeBack, text)),
    isKnown: isNew || areAllChanges(edits, leftAt),
  };
}

/** Whether nothing but these edits, newest first, has changed the file until that time. */
function areAllChanges(edits: readonly Edit[], leftAt: number | undefined): boolean {
  let isKnown = edits.length > 0;
  let nextTime = leftAt;
  for (const { writtenFile, patch } of edits) {
    const { existedBefore, textBefore, timeBefore, timeAfter } = writtenFile!;
    // Older transcripts don't have the times. A record may have rounded its time up.
    if (nextTime && timeAfter && nextTime > timeAfter + 1) isKnown = false;
    // What a write has replaced is known as a whole, whatever has changed the file later.
    if (!patch) isKnown = !existedBefore || textBefore !== undefined;
    nextTime = timeBefore;
  }
  return isKnown;
}

function takeBack(text: string, { writtenFile, patch }: Edit): string {
  if (patch) return undoPatch(text, patch);
  return writtenFile!.existedBefore ? (writtenFile!.textBefore?.replaceAll("\r\n", "\n") ?? text) : "";
}

function readEdit(message: SDKUserMessage): Edit | undefined {
  const edit = message.tool_use_result as Edit | undefined;
  return typeof edit?.writtenFile?.path === "string" ? edit : undefined;
}

const END_NOTES: readonly string[] = ["files_changed", "stopped", "files_left"];

/** True for the lines that stand at the end of a run: how it has ended, and which files it has changed. */
export const endsRun = (message: SDKMessage) =>
  message.type === "result" || (message.type === "system" && END_NOTES.includes(message.subtype));

/** The files that these messages have written, each as often as it was written. */
export const listWrites = (messages: readonly SDKMessage[]): string[] =>
  messages.flatMap((message) => {
    if (message.type === "system") return message.writes ?? [];
    return (message.type === "user" && readEdit(message)?.writtenFile?.path) || [];
  });

const sentPlanBack = ({ type, ...message }: SDKMessage) =>
  type === "user" && JSON.stringify("message" in message && message.message).includes(HALTED.planSentBack);
