// The messages of a run that the agent hasn't answered yet. A summary made in the middle of the work may leave out what
// mattered to the person, so these messages are put behind it word for word.
import type { AgentMessage, ExtensionFactory } from "../../agent-loop/agent-loop.ts";
import { isAssistantPiMessage } from "../messages/loop-messages.ts";
import { fitIntoWindow } from "./summary-room.ts";

/** How much of the context window these messages may take. One of them may be the reason why there was no room left. */
const SHARE = 0.15;

export class OpenRequests {
  #messages: AgentMessage[] = [];
  #isAnswered = false;
  /** When each message of the run was placed, by its uuid. */
  readonly #times = new Map<string, number>();

  /** Called for each new message of the conversation. `uuid` is that of a person's message. */
  follow(message: AgentMessage, uuid: string | undefined): void {
    if (isAssistantPiMessage(message)) this.#isAnswered = message.stopReason === "stop";
    if (uuid === undefined) return;
    if (this.#isAnswered) this.clear();
    this.#messages.push(message);
    this.#times.set(uuid, message.timestamp);
  }

  /** The agent loop hands out copies of messages, which are told apart by their times. */
  openTimes(): number[] {
    return this.#messages.map(({ timestamp }) => timestamp);
  }

  /** Undefined for a message of an earlier run. */
  timeOf(uuid: string): number | undefined {
    return this.#times.get(uuid);
  }

  clear(): void {
    this.#messages = [];
    this.#isAnswered = false;
  }

  createExtension(contextWindow: number): ExtensionFactory {
    return (api) => {
      api.on("context_with_system", ({ messages }) => ({ messages: this.putBack(messages, contextWindow) }));
    };
  }

  /** Puts the messages behind the summary, always in the same place, so that the provider's cache stays valid. */
  putBack(messages: AgentMessage[], contextWindow: number): AgentMessage[] {
    const summary = messages.findLastIndex(({ role }) => role === "compactionSummary");
    if (summary < 0) return messages;
    const kept = new Set(messages.flatMap(({ role, timestamp }) => (role === "user" ? [timestamp] : [])));
    const missing = this.#messages.filter(({ timestamp }) => !kept.has(timestamp));
    return messages.toSpliced(summary + 1, 0, ...fitIntoWindow(missing, contextWindow * SHARE));
  }
}
