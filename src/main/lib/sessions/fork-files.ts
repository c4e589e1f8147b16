// What a forked session takes over from its source on disk: the files of the session's own folder, and the transcript.
// In the transcript, the source's folder becomes the new one's.
import { existsSync } from "node:fs";
import { cp, mkdir, open, readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { normalizePersistedSDKMessage } from "@velmora/session-core/read.ts";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { rewriteSourceToDest } from "@velmora/shared/utils/moved-folder.ts";
import { serializeSDKMessageForStorage } from "./storage-line.ts";
import { followsReply } from "./transcript-lines.ts";
import { readTranscriptLines, transcriptPath } from "./transcripts.ts";

/** Folders and files that aren't copied, wherever they are: they can be created again, or belong only to the source. */
const FORK_WORKSPACE_COPY_BLOCKLIST: ReadonlySet<string> = new Set([
  ".claude",
  ".DS_Store",
  ".git",
  "node_modules",
  ".venv",
  "venv",
  "dist",
  "build",
  "out",
  ".next",
  ".nuxt",
  ".cache",
  ".parcel-cache",
  ".turbo",
  "__pycache__",
  "coverage",
  "target",
]);

/** An entry that can't be copied is left out. */
export async function copyForkWorkspaceFiles(sourceDir: string, destDir: string): Promise<void> {
  const filter = (path: string) => !FORK_WORKSPACE_COPY_BLOCKLIST.has(basename(path));
  await mkdir(destDir, { recursive: true });
  for (const name of await readdir(sourceDir)) {
    const source = join(sourceDir, name);
    try {
      await cp(source, join(destDir, name), {
        recursive: true,
        filter,
        verbatimSymlinks: true,
        preserveTimestamps: true,
      });
    } catch (error) {
      console.warn(`[Agent 会话] fork 工作区条目复制失败，已跳过 (${source}):`, error);
    }
  }
}

export interface TranscriptCopy {
  sourceSessionId: string;
  destSessionId: string;
  upToMessageUuid: string;
  sourceDir: string;
  destDir: string;
}

/** Copies the transcript up to this message and what belongs to it. */
export async function copyForkStoredSDKMessages(copy: TranscriptCopy): Promise<void> {
  const { sourceSessionId, destSessionId, upToMessageUuid, sourceDir, destDir } = copy;
  const source = transcriptPath(sourceSessionId);
  if (!existsSync(source)) return;
  const destination = await open(transcriptPath(destSessionId), "a");
  try {
    let isPast = false;
    for await (const message of readStoredSDKMessages(source)) {
      if (isPast && !followsReply(message)) break;
      const line = serializeSDKMessageForStorage(message, (text) => rewriteSourceToDest(text, sourceDir, destDir));
      await destination.write(`${line}\n`);
      isPast ||= message.uuid === upToMessageUuid;
    }
  } finally {
    await destination.close();
  }
}

async function* readStoredSDKMessages(filePath: string): AsyncGenerator<SDKMessage> {
  for await (const line of readTranscriptLines(filePath)) {
    if (!line.trim()) continue;
    let parsed: unknown;
    try {
      parsed = JSON.parse(line);
    } catch (error) {
      console.warn(`[Agent 会话] 跳过无法解析的 SDKMessage 行 (${filePath}):`, error);
      continue;
    }
    if (isRecord(parsed)) yield normalizePersistedSDKMessage(parsed);
  }
}
