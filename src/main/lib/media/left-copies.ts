// Removes the copies of pictures that only deleted sessions had. Other conversations may show the same copy: a fork, or a
// session that got its path from a specialist. So all of them are searched, once for many sessions that are deleted
// together.
import { existsSync, readdirSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { basename, join } from "node:path";
import { oneAtATime } from "@velmora/shared/utils/one-at-a-time.ts";
import { searchFile } from "../sessions/transcript-end.ts";
import { readTranscriptLines } from "../sessions/transcripts.ts";
import { getAgentSessionsDir, getConversationsDir, withAgentDataScope } from "../storage/config-paths.ts";
import { copiesFolder } from "./picture-files.ts";

/** How long no other session must have been deleted. */
const QUIET_MS = 2000;
/** Copies are named by it. */
const HASH = /[\da-f]{64}/g;
/** The ending of a deleted session's registry, until its copies are removed. */
export const LEFT = ".left";

const inOrder = oneAtATime();
let timer: NodeJS.Timeout | undefined;

/** `registries` is the folder with the registries of all sessions. If the program ends first, the next deletion goes on. */
export function removeLeftCopiesSoon(registries: string): void {
  clearTimeout(timer);
  const remove = () =>
    inOrder(() => removeLeftCopies(registries)).catch((error) => {
      console.warn("[会话素材] 清理图片副本失败:", error);
    });
  timer = withAgentDataScope(() => setTimeout(remove, QUIET_MS).unref());
}

async function removeLeftCopies(registries: string): Promise<void> {
  const left = listFiles(registries, LEFT);
  const hashes = new Set<string>();
  for (const registry of left) for (const hash of await readHashes(registry)) hashes.add(hash);
  const copies = new Map(listFiles(copiesFolder()).map((path) => [basename(path).slice(0, 64), path]));
  const unneeded = new Map([...copies].filter(([hash]) => hashes.has(hash)));
  if (unneeded.size > 0) {
    for await (const hash of findHashesInUse(registries)) unneeded.delete(hash);
  }
  for (const path of [...unneeded.values(), ...left]) await rm(path, { force: true });
}

/** What the registries and the conversations that are still there name. */
async function* findHashesInUse(registries: string): AsyncGenerator<string> {
  for (const registry of listFiles(registries, ".json")) yield* await readHashes(registry);
  for (const path of [getAgentSessionsDir(), getConversationsDir()].flatMap((dir) => listFiles(dir, ".jsonl"))) {
    if (!(await searchFile(path, basename(copiesFolder())))) continue;
    for await (const line of readTranscriptLines(path)) yield* line.match(HASH) ?? [];
  }
}

const readHashes = async (path: string): Promise<readonly string[]> => (await readFile(path, "utf8")).match(HASH) ?? [];

function listFiles(folder: string, ending = ""): string[] {
  const names = existsSync(folder) ? readdirSync(folder) : [];
  return names.filter((name) => name.endsWith(ending)).map((name) => join(folder, name));
}
