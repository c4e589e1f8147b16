// Where a query stands, for all who work at it.
//
//   open     further messages can join it (`inbox.isOpen`)
//   closed   nothing is left to do, as `PromptChain` has found, or somebody wants its end (`ending`)
//   over     its reader has been given the last message, by `LoopQuery` (`isOver`)
//
// While it is open, `PromptChain` leads it from turn to turn.
import type { AgentQuery } from "../run/agent-adapter.ts";
import type { OpenRequests } from "./context/open-requests.ts";
import type { LoopAdditions } from "./loop-additions.ts";
import type { MessageInbox } from "./message-inbox.ts";
import type { CredentialAhead } from "./requests/credential-ahead.ts";

export interface QueryState {
  readonly query: AgentQuery;
  readonly additions: LoopAdditions;
  readonly inbox: MessageInbox;
  readonly requests: OpenRequests;
  /** Of a channel whose requests each have a credential of their own. */
  readonly credentials?: CredentialAhead;
  /** When the core began to count the run. */
  readonly startedAt: number;
  /** Somebody wants its end: for good, or so that the run can be resumed. Once it is set, it stays. */
  ending?: "stop" | "pause";
  isOver: boolean;
  turn: Turn;
}

/** From the choice of a prompt until the next one is chosen. */
export interface Turn {
  /** The agent loop is done with the prompt. */
  isDone?: boolean;
  /** Its reply is cut off for a message that waits. */
  isCutOff?: boolean;
  /** The same, as soon as the agent loop has begun with it. */
  cutOffAtStart?: boolean;
  /** The agent has asked for a compaction at the turn's end. */
  wantsCompaction?: boolean;
}
