// What the parts of one run know of each other.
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
  /** Both stay true once they are. */
  abortRequested: boolean;
  pauseRequested: boolean;
  /** A reply is being cut off for a message that waits. */
  interrupting: boolean;
  /** The agent has asked for a compaction at the end of its turn. */
  compactRequested: boolean;
}

/** The run is on its way out, whatever its end. */
export function isEnding(state: QueryState): boolean {
  return state.abortRequested || state.pauseRequested;
}
