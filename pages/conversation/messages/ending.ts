// How an answer has ended. All that a conversation shows of this follows from the one word that is found here.
import type { SDKResultSubtype } from "@velmora/shared/types/agent-message.ts";
import { CUT_SHORT } from "@velmora/shared/utils/cut-short.ts";
import type { AgentTurn } from "./agent-turn.ts";

export type Ending =
  /** The agent is writing it. */
  | "working"
  /** The run goes on below it, since the person has said something meanwhile. */
  | "continued"
  /** The same, but that has cut it off. */
  | "interrupted"
  | "whole"
  /** By the person or, if it was delegated, by the agent that had asked for it. */
  | "stopped"
  /** It may go on. */
  | "paused"
  | "too long"
  | "failed";

const BY_RESULT: Partial<Record<SDKResultSubtype, Ending>> = {
  success: "whole",
  max_tokens: "too long",
  paused: "paused",
};

const TEXTS: Partial<Record<Ending, string>> = {
  interrupted: "在这里停止了",
  stopped: "在这里停止了",
  paused: "在这里暂停了",
  "too long": CUT_SHORT,
};

/** What is said below a turn that isn't whole. */
export const sayEnding = (ending?: Ending) => ending && TEXTS[ending];

/**
 * `run` tells where the current run goes on, if the turn belongs to it, and `isStopped` whether the person has stopped
 * the run with this turn. Undefined if nothing tells of an end, for example after a crash.
 */
export function endingOf(turn: AgentTurn, run?: "here" | "below", isStopped = false): Ending | undefined {
  if (run === "here") return "working";
  const messages = turn.type === "assistant-turn" ? turn.turnMessages : [];
  const result = messages.findLast((message) => message.type === "result")?.subtype;
  const isCutOff =
    isStopped ||
    (turn.type === "user" && turn.isStopped) ||
    (turn.type === "assistant-turn" && turn.interruptedAfterMs !== undefined) ||
    messages.some((message) => message.type === "system" && message.subtype === "stopped");
  // An answer that had come to its end before the stop, or before the message that interrupts, is whole.
  if (isCutOff && (!result || result === "paused")) return run ? "interrupted" : "stopped";
  if (run) return "continued";
  const hasFailed = result === "success" && messages.some((message) => message.type === "assistant" && message.error);
  return result && ((!hasFailed && BY_RESULT[result]) || "failed");
}

/** Whether the current run is still at work, on this turn or below it. */
export const isAtWork = (ending?: Ending) => ending === "working" || ending === "continued" || ending === "interrupted";
