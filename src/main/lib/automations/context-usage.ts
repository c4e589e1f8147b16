// Computes from the end of the transcript how full a session's context window was at its last reply.
import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import type { SDKMessage, SDKUsage } from "@velmora/shared/types/agent-message.ts";
import {
  calculateContextUsageRatio,
  inferAgentSdkContextWindow,
  inferContextWindow,
} from "@velmora/shared/utils/models/context-window.ts";
import { transcriptPath } from "../sessions/transcripts.ts";

/** The answer is usually in the last lines. If it isn't, larger blocks are read. */
const FIRST_BLOCK_BYTES = 8 * 1024;
const LARGEST_BLOCK_BYTES = 1024 * 1024;
const LINE_FEED = 0x0a;

/** Undefined if the transcript doesn't contain the answer. */
export function getSessionContextUsageRatio(sessionId: string): number | undefined {
  try {
    for (const line of readLinesBackwards(transcriptPath(sessionId))) {
      const measure = measureLine(line);
      // Replies that have failed don't count.
      const used = measure && sumUsedTokens(measure.usage);
      if (used) return calculateContextUsageRatio(used, measure.window);
    }
  } catch {
    // The transcript is missing or can't be read.
  }
  return undefined;
}

function measureLine(line: string): { usage: SDKUsage; window: number | undefined } | undefined {
  let message: SDKMessage | null;
  try {
    message = JSON.parse(line);
  } catch {
    return undefined;
  }
  if (message?.type === "assistant" && message.message?.usage) {
    const { usage, model: answering } = message.message;
    const { _channelModelId: model = answering, _channelProvider: provider } = message;
    return { usage, window: provider ? inferAgentSdkContextWindow(model, provider) : inferContextWindow(model) };
  }
  if (message?.type !== "result" || !message.usage) return undefined;
  // Only results of the retired runtime contain the size of the window. For others, it is computed from the reply.
  const { modelUsage = {} } = message as { modelUsage?: Record<string, { contextWindow?: number }> };
  const windows = Object.entries(modelUsage).map(([model, { contextWindow = 0 }]) =>
    Math.max(contextWindow, inferContextWindow(message._channelModelId ?? model) ?? 0),
  );
  return windows.length > 0 ? { usage: message.usage, window: Math.max(...windows) } : undefined;
}

function sumUsedTokens(usage: SDKUsage): number {
  return usage.input_tokens + (usage.cache_read_input_tokens ?? 0) + (usage.cache_creation_input_tokens ?? 0);
}

function* readLinesBackwards(path: string): Generator<string> {
  const file = openSync(path, "r");
  try {
    /** The parts of a line whose beginning hasn't been read yet. */
    let tail: Buffer[] = [];
    let size = FIRST_BLOCK_BYTES;
    for (let end = fstatSync(file).size; end > 0; end -= size, size = Math.min(2 * size, LARGEST_BLOCK_BYTES)) {
      let block = Buffer.alloc(Math.min(size, end));
      readSync(file, block, 0, block.length, end - block.length);
      for (let at = block.lastIndexOf(LINE_FEED); at >= 0; at = block.lastIndexOf(LINE_FEED)) {
        yield Buffer.concat([block.subarray(at + 1), ...tail]).toString();
        tail = [];
        block = block.subarray(0, at);
      }
      tail.unshift(block);
    }
    yield Buffer.concat(tail).toString();
  } finally {
    closeSync(file);
  }
}
