// What the parts of one run know of each other.
import type { AgentQueryInput } from "../run/agent-adapter.ts";
import type { OpenRequests } from "./context/open-requests.ts";
import type { MessageInbox } from "./message-inbox.ts";
import type { CredentialAhead } from "./requests/credential-ahead.ts";
import type { RunInputs } from "./run-inputs.ts";

export interface RunState {
  readonly query: AgentQueryInput;
  readonly inputs: RunInputs;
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
export function isEnding(state: RunState): boolean {
  return state.abortRequested || state.pauseRequested;
}
