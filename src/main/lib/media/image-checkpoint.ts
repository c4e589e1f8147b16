// Stores what is known about the pictures of a task, so that none is described twice, even after an interruption.
import { hash } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { parseJson } from "@velmora/shared/utils/parse-json.ts";
import { getAgentDataDir } from "../storage/config-paths.ts";
import { readJsonFileForUpdate, writeJsonFileAtomic } from "../storage/safe-file.ts";

/** In the agent data folder. */
export const OBSERVATIONS_FOLDER = "image-observations";

const VERSION = 1;
const PRIVATE_FILE_MODE = 0o600;

export interface ObservationPlace {
  sessionId: string;
  /** Stored with the model, since another one may describe pictures differently. */
  modelKey: string;
  dataDir?: string;
}

export interface ImageObservationCheckpoint {
  version: typeof VERSION;
  /** The descriptions, by the picture's id. */
  notes: Record<string, string>;
  /** The ids of the pictures that haven't been described yet. */
  pending: string[];
  /** What each request has cost. */
  usage: unknown[];
}

/**
 * Returns a new one if there is none. A damaged file is renamed, since otherwise all further requests of the task would
 * fail.
 */
export function readCheckpoint(place: ObservationPlace, question: string): ImageObservationCheckpoint {
  const file = checkpointPath(place, question);
  const stored = readJsonFileForUpdate<Partial<ImageObservationCheckpoint>>(file, {
    mode: PRIVATE_FILE_MODE,
    accepts: isCheckpoint,
  });
  return { version: VERSION, notes: {}, pending: [], usage: [], ...stored };
}

export function writeCheckpoint(
  place: ObservationPlace,
  question: string,
  checkpoint: ImageObservationCheckpoint,
): void {
  const file = checkpointPath(place, question);
  mkdirSync(dirname(file), { recursive: true });
  writeJsonFileAtomic(file, checkpoint, { mode: PRIVATE_FILE_MODE, skipBackup: true });
}

/** All descriptions of a session's pictures, by the picture's id. */
export function readNotes({ sessionId, dataDir }: Pick<ObservationPlace, "sessionId" | "dataDir">) {
  const folder = folderOf(sessionId, dataDir);
  const files = existsSync(folder) ? readdirSync(folder).filter((name) => name.endsWith(".json")) : [];
  const checkpoints = files.map((name) => parseJson(readFileSync(join(folder, name), "utf8"))).filter(isCheckpoint);
  return new Map(checkpoints.flatMap(({ notes }) => Object.entries(notes)));
}

export function checkpointPath({ sessionId, modelKey, dataDir }: ObservationPlace, question: string): string {
  const name = hash("sha256", JSON.stringify([VERSION, modelKey, question]));
  return join(folderOf(sessionId, dataDir), `${name}.json`);
}

const folderOf = (sessionId: string, dataDir = getAgentDataDir()) =>
  join(dataDir, OBSERVATIONS_FOLDER, hash("sha256", sessionId));

function isCheckpoint(value: unknown): value is Pick<ImageObservationCheckpoint, "notes"> {
  if (!isRecord(value) || value.version !== VERSION || !isRecord(value.notes)) return false;
  const { notes, pending = [], usage = [] } = value;
  return isListOfTexts(Object.values(notes)) && isListOfTexts(pending) && Array.isArray(usage);
}

const isListOfTexts = (value: unknown): boolean =>
  Array.isArray(value) && value.every((item) => typeof item === "string");
