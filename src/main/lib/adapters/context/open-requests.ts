// What the person has asked for in a run and not been answered yet. A summary made in the middle of the work tells it in words
// of its own, and may leave out what mattered to the person, so the messages stand behind it as they were.
import type { AgentMessage, ExtensionFactory } from "../../agent-loop/agent-loop.ts";
import { isAssistantPiMessage } from "../messages/loop-messages.ts";
import { fitIntoWindow } from "./summary-room.ts";

/** Of the context window. A long message may be why there was no room left. */
const SHARE = 0.15;

export class OpenRequests {
  #messages: AgentMessage[] = [];
  #isAnswered = false;

  /** The conversation has gained this message. */
  follow(message: AgentMessage, isFromPerson: boolean): void {
    if (isAssistantPiMessage(message)) this.#isAnswered = message.stopReason === "stop";
    if (!isFromPerson) return;
    if (this.#isAnswered) this.clear();
    this.#messages.push(message);
  }

  clear(): void {
    this.#messages = [];
    this.#isAnswered = false;
  }

  createExtension(contextWindow: number): ExtensionFactory {
    return (api) => {
      api.on("context", ({ messages }) => ({ messages: this.putBack(messages, contextWindow) }));
    };
  }

  /** Each request to the model gets them in the same place, so that the provider finds what it has cached. */
  putBack(messages: AgentMessage[], contextWindow: number): AgentMessage[] {
    const summary = messages.findLastIndex(({ role }) => role === "compactionSummary");
    if (summary < 0) return messages;
    // These are copies.
    const kept = new Set(messages.flatMap(({ role, timestamp }) => (role === "user" ? [timestamp] : [])));
    const missing = this.#messages.filter(({ timestamp }) => !kept.has(timestamp));
    return messages.toSpliced(summary + 1, 0, ...fitIntoWindow(missing, contextWindow * SHARE));
  }
}
