// The messages that wait in a session, on disk. They may hold private text, so the file is encrypted.
import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import type { QueuedAgentMessage } from "@velmora/shared/types/agent-session.ts";
import * as z from "zod";
import type { Secrets } from "../../../host/host.ts";
import { getAgentSessionsDir } from "../storage/config-paths.ts";
import { requireFolderName } from "../storage/folder-name.ts";
import { writeJsonFileAtomic } from "../storage/safe-file.ts";
import { explainWriteFailure } from "../storage/write-failure.ts";

const PRIVATE_FILE_MODE = 0o600;
export const QUEUE_ENDING = ".queue.json";

const fileSchema = z.object({ encrypted: z.base64() });
const entriesSchema = z.array(
  z.looseObject({
    input: z.looseObject({ sessionId: z.string(), queueMessageId: z.string(), userMessage: z.string() }),
    queuedAt: z.number(),
  }),
);

/** The sessions in which messages have waited, and perhaps still do. */
export function listAgentQueues(): string[] {
  const names = readdirSync(getAgentSessionsDir()).filter((name) => name.endsWith(QUEUE_ENDING));
  return names.map((name) => name.slice(0, -QUEUE_ENDING.length));
}

/** Fails if the file can't be read or decrypted. The file isn't changed then. */
export function readAgentQueue(sessionId: string, secrets: Secrets): QueuedAgentMessage[] {
  const path = queuePath(sessionId);
  if (!existsSync(path)) return [];
  const { encrypted } = fileSchema.parse(JSON.parse(readFileSync(path, "utf8")));
  const text = secrets.decrypt(Buffer.from(encrypted, "base64"));
  return entriesSchema.parse(JSON.parse(text)) as unknown as QueuedAgentMessage[];
}

/**
 * Fails if a message couldn't be read again later, since the whole file would become unreadable. Whoever has written the
 * message reads why it wasn't kept, such as a full disk.
 */
export function writeAgentQueue(sessionId: string, entries: readonly QueuedAgentMessage[], secrets: Secrets): void {
  const encrypted = Buffer.from(secrets.encrypt(JSON.stringify(entriesSchema.parse(entries)))).toString("base64");
  const options = { mode: PRIVATE_FILE_MODE, skipBackup: true, flush: true };
  try {
    writeJsonFileAtomic(queuePath(sessionId), { encrypted }, options);
  } catch (error) {
    throw new Error(explainWriteFailure(error), { cause: error });
  }
}

export function removeAgentQueue(sessionId: string): void {
  rmSync(queuePath(sessionId), { force: true });
}

function queuePath(sessionId: string): string {
  return join(getAgentSessionsDir(), requireFolderName(sessionId) + QUEUE_ENDING);
}
