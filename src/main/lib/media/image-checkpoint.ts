// What is known about the pictures of a task, so that no picture is looked at twice, whatever interrupts the work.
import { createHash } from "node:crypto";
import { mkdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { getAgentDataDir } from "../storage/config-paths.ts";
import { fsErrorCode } from "../storage/fs-retry.ts";

const VERSION = 1;

export interface ObservationPlace {
  sessionId: string;
  /** Another model may see other things. */
  modelKey: string;
  dataDir?: string;
}

export interface ImageObservationCheckpoint {
  version: typeof VERSION;
  /** What was seen, by the picture's id. */
  notes: Record<string, string>;
  /** The ids of the pictures that are still to be looked at. */
  pending: string[];
  /** What each look has cost. */
  usage: unknown[];
}

/** A new one when there is none. A damaged one is set aside; otherwise no request of the task could succeed any more. */
export function readCheckpoint(place: ObservationPlace, question: string): ImageObservationCheckpoint {
  const file = checkpointPath(place, question);
  let text: string;
  try {
    text = readFileSync(file, "utf8");
  } catch (error) {
    if (fsErrorCode(error) === "ENOENT") return emptyCheckpoint();
    throw error;
  }
  const checkpoint = parseCheckpoint(text);
  if (checkpoint) return checkpoint;
  const aside = `${file}.corrupt-${Date.now()}`;
  renameSync(file, aside);
  console.warn(`[图片分析] 损坏的分析记录已保留为: ${aside}`);
  return emptyCheckpoint();
}

const emptyCheckpoint = (): ImageObservationCheckpoint => ({ version: VERSION, notes: {}, pending: [], usage: [] });

export function writeCheckpoint(
  place: ObservationPlace,
  question: string,
  checkpoint: ImageObservationCheckpoint,
): void {
  const file = checkpointPath(place, question);
  mkdirSync(dirname(file), { recursive: true });
  const temporary = `${file}.${process.pid}.tmp`;
  writeFileSync(temporary, JSON.stringify(checkpoint), { mode: 0o600 });
  renameSync(temporary, file);
}

export function checkpointPath(
  { sessionId, modelKey, dataDir = getAgentDataDir() }: ObservationPlace,
  question: string,
): string {
  const name = hash(JSON.stringify([VERSION, modelKey, question]));
  return join(dataDir, "image-observations", hash(sessionId), `${name}.json`);
}

const hash = (text: string) => createHash("sha256").update(text).digest("hex");

function parseCheckpoint(text: string): ImageObservationCheckpoint | undefined {
  try {
    const { version, notes, pending = [], usage = [] } = JSON.parse(text);
    const isWhole =
      version === VERSION && isRecord(notes) && isListOfTexts(Object.values(notes)) && isListOfTexts(pending);
    return isWhole && Array.isArray(usage)
      ? { version, notes: notes as Record<string, string>, pending, usage }
      : undefined;
  } catch {
    return undefined;
  }
}

const isListOfTexts = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((item) => typeof item === "string");
