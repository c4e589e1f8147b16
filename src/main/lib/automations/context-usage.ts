// How full a session's context window was at its last reply. Only the end of the transcript is read.
import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import type { SDKMessage, SDKUsage } from "@velmora/shared/types/agent-message.ts";
import {
  calculateContextUsageRatio,
  inferAgentSdkContextWindow,
  inferContextWindow,
} from "@velmora/shared/utils/models/context-window.ts";
import { transcriptPath } from "../sessions/transcripts.ts";

/** The answer mostly stands in the last lines. What is read after them grows. */
const FIRST_BLOCK_BYTES = 8 * 1024;
const LARGEST_BLOCK_BYTES = 1024 * 1024;
const LINE_FEED = 0x0a;

/** Nothing when the transcript doesn't tell. */
export function getSessionContextUsageRatio(sessionId: string): number | undefined {
  try {
    for (const line of readLinesBackwards(transcriptPath(sessionId))) {
      const measure = measureLine(line);
      // A reply that has failed has used nothing, however full the window is.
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
  // Only results of the retired runtime name their window. Of the others, the reply before them tells.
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
    /** The pieces of the line whose start has not been reached yet. */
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
