// The messages that reach a run while it works. The agent loop queues texts and forgets where they came from; here each one
// keeps the id under which it was accepted, until the conversation holds it.
import type { AgentMessage, AgentSession } from "../agent-loop/agent-loop.ts";
import { createAbortError } from "../run/agent-adapter.ts";
import type { QueuedInput } from "./record/run-record.ts";

export interface InterruptPrompt {
  input: QueuedInput;
  /** Resolves when the message is placed as the next prompt. */
  accepted: PromiseWithResolvers<void>;
}

export class MessageInbox {
  #isOpen = true;
  readonly #interrupts: InterruptPrompt[] = [];
  /** Handed to the agent loop and not yet in the conversation. */
  readonly #handed = new Map<AgentMessage, QueuedInput>();
  #promptId: string | undefined;

  /** Joins the work under way, or follows it. */
  hand(session: AgentSession, input: QueuedInput): void {
    const message: AgentMessage = {
      role: "user",
      content: [{ type: "text", text: input.content }],
      timestamp: Date.now(),
    };
    this.#handed.set(message, input);
    // Not the session's own `steer`, which would put in skills once more.
    if (input.priority === "now" || input.interrupt) session.agent.steer(message);
    else session.agent.followUp(message);
  }

  /** The next prompt will be the message of this id. */
  expectPrompt(id: string | undefined): void {
    this.#promptId = id;
  }

  /** The conversation now holds this user message. Returns its id. */
  place(message: AgentMessage): string | undefined {
    const handed = this.#handed.get(message);
    if (handed) {
      this.#handed.delete(message);
      return handed.id;
    }
    const id = this.#promptId;
    this.#promptId = undefined;
    return id;
  }

  /** What the agent loop has not placed. Otherwise it would wait there for a prompt that may never come. */
  takeBack(session: AgentSession): QueuedInput[] {
    session.agent.clearAllQueues();
    const left = [...this.#handed.values()];
    this.#handed.clear();
    return left;
  }

  interrupt(input: QueuedInput): Promise<void> {
    const accepted = Promise.withResolvers<void>();
    this.#interrupts.push({ input, accepted });
    return accepted.promise;
  }

  get hasInterrupts(): boolean {
    return this.#interrupts.length > 0;
  }

  nextInterrupt(): InterruptPrompt | undefined {
    return this.#interrupts.shift();
  }

  get isOpen(): boolean {
    return this.#isOpen;
  }

  /** Nothing joins the query any more. */
  close(): void {
    this.#isOpen = false;
    for (const { accepted } of this.#interrupts.splice(0)) accepted.reject(createAbortError());
  }
}
