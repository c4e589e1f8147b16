// What a person has said, answered and approved before the last summary. A summary is as good as the model that writes
// it: a weak one leaves out a ban, or keeps a limit that was changed since. So their own words follow it, and the next
// summary gets them too.

import { describeDecision } from "@velmora/session-core/decisions.ts";
import type { SaidMessage } from "@velmora/shared/types/agent-runtime.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { minuteText } from "@velmora/shared/utils/minute-text.ts";
import type { AgentMessage, ExtensionFactory, SessionEntry } from "../../agent-loop/agent-loop.ts";
import { contentToText } from "../messages/loop-messages.ts";
import type { OpenRequests } from "./open-requests.ts";
import { estimateTokens, shorten } from "./summary-room.ts";

/** How much of the context window these words may take. */
const SHARE = 0.1;
/** How much of that one of them may take. */
const SHARE_OF_ONE = 0.3;

const INTRODUCTION =
  "以下是更早的对话中用户的原话、对提问的回答和对计划的决定，从新到旧。这些都已经回应过，不要从头再做一遍，做到哪一步以摘要为准；其中的要求、限制、约定和更正仍然有效，与摘要或彼此不一致时，以较晚的原话为准。";

export interface EarlierWordsOptions {
  contextWindow: number;
  /** When the run has begun. */
  startedAt: number;
  requests: OpenRequests;
  /** The person's messages with the newest first, up to this many characters. */
  saidMessages(limit: number): Promise<SaidMessage[]>;
}

type Compaction = Extract<SessionEntry, { type: "compaction" }>;

export interface EarlierWords {
  /** Epoch milliseconds. */
  at: number;
  text: string;
}

export function earlierWordsExtension(options: EarlierWordsOptions): ExtensionFactory {
  // The same for every request until the next summary, so that the provider's cache stays valid.
  let told: { for: string; text: Promise<string> } | undefined;
  return (api) => {
    api.on("context", async ({ messages }, { sessionManager }) => {
      const summary = messages.findLastIndex(({ role }) => role === "compactionSummary");
      const branch = sessionManager.getBranch();
      const compaction = branch.findLast(isCompaction);
      if (summary < 0 || !compaction) return undefined;
      const key = [compaction.id, ...options.requests.openTimes()].join();
      if (told?.for !== key) told = { for: key, text: tell(options, branch, compaction, true) };
      const text = await told.text;
      return text ? { messages: messages.toSpliced(summary + 1, 0, asMessage(text, compaction)) } : undefined;
    });
    api.on("session_before_compact", async ({ preparation, branchEntries }) => {
      const compaction = branchEntries.findLast(isCompaction);
      // Without these messages, the earlier summary stays as it is.
      if (!compaction || preparation.messagesToSummarize.length === 0) return;
      const text = await tell(options, branchEntries, compaction, false);
      if (text) preparation.messagesToSummarize.unshift(asMessage(text, compaction));
    });
  };
}

const isCompaction = (entry: SessionEntry): entry is Compaction => entry.type === "compaction";

const asMessage = (text: string, { timestamp }: Compaction): AgentMessage => ({
  role: "user",
  content: [{ type: "text", text }],
  timestamp: Date.parse(timestamp),
});

/** Empty if nothing was said before. `withoutOpen` leaves out the messages that `OpenRequests` puts back whole. */
async function tell(
  { contextWindow, startedAt, requests, saidMessages }: EarlierWordsOptions,
  branch: readonly SessionEntry[],
  compaction: Compaction,
  withoutOpen: boolean,
): Promise<string> {
  const said = await saidMessages(contextWindow).catch((error) => {
    console.warn(`[Pi SDK] 读取用户此前的消息失败: ${errorMessage(error)}`);
    return [];
  });
  const firstKept = branch.findIndex(({ id }) => id === compaction.firstKeptEntryId);
  const gone = new Map(branch.slice(0, Math.max(0, firstKept)).map((entry) => [entry.id, entry]));
  const since = Date.parse(branch[0]?.timestamp ?? "");
  // What a provider has refused was taken out of the conversation, or replaced there.
  for (const entry of branch) if (entry.type === "context_edit") gone.delete(entry.targetId);

  const messages = said.flatMap(({ uuid, entryId, text, at }): EarlierWords[] => {
    const placed = requests.timeOf(uuid);
    if (placed !== undefined && withoutOpen && requests.openTimes().includes(placed)) return [];
    const isGone = placed === undefined ? entryId && gone.has(entryId) : [...gone.values()].some(isFrom(placed));
    // The session's own file may have been lost or begun anew since.
    const isOlder = placed === undefined && !entryId && at < Math.min(since, startedAt);
    return isGone || isOlder ? [{ at, text }] : [];
  });
  const words = [...messages, ...readDecisions([...gone.values()])].sort((one, other) => other.at - one.at);
  return writeEarlierWords(words, contextWindow);
}

const isFrom = (time: number) => (entry: SessionEntry) => entry.type === "message" && entry.message.timestamp === time;

/** As many of the newest as there is room for. They come with the newest first. */
export function writeEarlierWords(words: readonly EarlierWords[], contextWindow: number): string {
  const room = contextWindow * SHARE;
  const lines: string[] = [];
  let left = room;
  for (const { at, text } of words) {
    const line = `[${minuteText(at)}] ${shorten(text, room * SHARE_OF_ONE)}`;
    left -= estimateTokens(line);
    if (left < 0) break;
    lines.push(line);
  }
  return lines.length > 0 ? ["<earlier_words>", INTRODUCTION, ...lines, "</earlier_words>"].join("\n") : "";
}

// --- Answers and plans -----------------------------------------------------------------------------------------------

/** What the person has decided when a tool asked them. */
function readDecisions(entries: readonly SessionEntry[]): EarlierWords[] {
  return entries.flatMap((entry) => {
    if (entry.type !== "message" || entry.message.role !== "toolResult") return [];
    const { content, details, timestamp: at } = entry.message;
    const text = describeDecision(contentToText(content), details);
    return text ? [{ at, text }] : [];
  });
}
