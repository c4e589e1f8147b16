// Where a query stands, for all who work at it.
//
//   open     further messages can join it (`inbox.isOpen`)
//   closed   nothing is left to do, as `PromptChain` has found, or somebody wants its end (`ending`)
//   over     its reader has been given the last message, by `LoopQuery` (`isOver`)
//
// While it is open, `PromptChain` leads it from turn to turn.
import type { AgentQuery } from "../run/agent-adapter.ts";
import type { OpenRequests } from "./context/open-requests.ts";
import type { RefusedTexts } from "./context/refused-texts.ts";
import type { LoopAdditions } from "./loop-additions.ts";
import type { MessageInbox } from "./message-inbox.ts";
import type { CredentialAhead } from "./requests/credential-ahead.ts";
import type { ToldTime } from "./told-time.ts";

export interface QueryState {
  readonly query: AgentQuery;
  readonly additions: LoopAdditions;
  readonly inbox: MessageInbox;
  readonly requests: OpenRequests;
  readonly refusedTexts: RefusedTexts;
  readonly toldTime: ToldTime;
  /** Present if each request of the channel needs a credential of its own. */
  readonly credentials?: CredentialAhead;
  /** When the core began to count the run. */
  readonly startedAt: number;
  /** The mode that holds now. */
  permissionMode?: string;
  /** Set once, if the query is to be stopped for good or paused so that the run can be resumed. */
  ending?: "stop" | "pause";
  isOver: boolean;
  turn: Turn;
}

/** From the choice of a prompt until the next one is chosen. */
export interface Turn {
  /** The agent loop is done with the prompt. */
  isDone?: boolean;
  /** Its reply is cut off because another message interrupts it. */
  isCutOff?: boolean;
  /** The reply is to be cut off as soon as the agent loop has begun it. */
  cutOffAtStart?: boolean;
  /** The agent has asked to compact the conversation at the end of the turn. */
  wantsCompaction?: boolean;
}
