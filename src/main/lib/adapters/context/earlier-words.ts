// What a person has said, answered and approved before the last summary. A summary is as good as the model that writes
// it: a weak one leaves out a ban, or keeps a limit that was changed since. So their own words follow it, and the next
// summary gets them too.

import { describeDecision, isAnswer, isApprovedPlan } from "@velmora/session-core/decisions.ts";
import type { SaidMessage } from "@velmora/shared/types/agent-runtime.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { estimateTokens } from "@velmora/shared/utils/estimate-tokens.ts";
import { minuteText } from "@velmora/shared/utils/minute-text.ts";
import type { AgentMessage, ExtensionFactory, SessionEntry } from "../../agent-loop/agent-loop.ts";
import { contentToText } from "../messages/loop-messages.ts";
import type { OpenRequests } from "./open-requests.ts";
import { OMISSION, shorten } from "./summary-room.ts";

/** How much of the context window these words may take. */
const SHARE = 0.1;
/** How much of that one of them may take. */
const SHARE_OF_ONE = 0.3;
/** How much of it a message may take before the others are in. Those that need no more are short. */
const SHARE_AT_FIRST = 0.03;

/**
 * Words of what may hold for good. They only decide which short messages stay when there is no room for all, after
 * weeks in a small window.
 */
const LASTING =
  /以后|今后|往后|从今|从现在|永远|一直|始终|一律|每[次天周月]|凡是|任何|都[要得用先按]|必须|务必|记[得住]|不[要用能许准得]|别|绝|千万|只[能用要]|always|never|must|don['’]?t|every|only|from now/i;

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
    api.on("context_with_system", async ({ messages }, { sessionManager }) => {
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

  const decided = new Set(readDecisions(branch).map(({ text }) => text));
  const messages = said.flatMap(({ uuid, entryId, text, at }): EarlierWords[] => {
    // After an interruption, a decision in the transcript has the time of its request, so it may seem to be older.
    if (decided.has(text)) return [];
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

/**
 * As many as there is room for; they come with the newest first. A few pasted mails mustn't push out what was said
 * before them: so short messages, answers and the last approved plan come first, whatever their age, and long messages
 * get what is left.
 */
export function writeEarlierWords(words: readonly EarlierWords[], contextWindow: number): string {
  const room = contextWindow * SHARE;
  const lines = new Map<EarlierWords, string>();
  let left = room;
  const take = (word: EarlierWords, text: string) => {
    const line = `[${minuteText(word.at)}] ${text}`;
    const more = estimateTokens(line) - estimateTokens(lines.get(word) ?? "");
    if (more > left) return;
    left -= more;
    lines.set(word, line);
  };
  const most = ({ text }: EarlierWords) => shorten(text, room * SHARE_OF_ONE);

  const plan = words.find(({ text }) => isApprovedPlan(text));
  if (plan) take(plan, most(plan));
  const own = words.flatMap((word) => {
    const text = isAnswer(word.text) ? most(word) : ownPart(word.text, room * SHARE_AT_FIRST);
    return text ? [{ word, text }] : [];
  });
  const short = own.filter(({ word, text }) => text === word.text);
  const lasting = [...short, ...own].filter(({ text }) => LASTING.test(text));
  for (const { word, text } of [...lasting, ...short]) if (!lines.has(word)) take(word, text);
  for (const word of words) take(word, most(word));

  const told = words.flatMap((word) => lines.get(word) ?? []);
  return told.length > 0 ? ["<earlier_words>", INTRODUCTION, ...told, "</earlier_words>"].join("\n") : "";
}

/**
 * What the person themselves has probably said in a text: all of a short one, and of one that is full of rules; around
 * a pasted mail, the first and the last line.
 */
function ownPart(text: string, limit: number): string | undefined {
  if (estimateTokens(text) <= limit) return text;
  const sentences = text.split(/[。！？；\n]+/).filter((sentence) => sentence.trim());
  if (sentences.filter((sentence) => LASTING.test(sentence)).length > sentences.length / 2) {
    return shorten(text, limit * 3);
  }
  const lines = text.trim().split(/\s*\n\s*/);
  const around = lines[0] + OMISSION + lines.at(-1);
  return lines.length > 2 && estimateTokens(around) <= limit ? around : undefined;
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
