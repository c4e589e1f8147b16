// The messages that reach a run while it works. The agent loop queues texts and forgets where they came from; here each
// one keeps the id under which it was accepted, until the conversation holds it.
import type { AgentMessage, AgentSession } from "../agent-loop/agent-loop.ts";
import { createAbortError } from "../run/agent-adapter.ts";
import type { QueuedInput } from "./record/run-record.ts";

export interface InterruptPrompt {
  input: QueuedInput;
  /** Resolves when the message has become the next prompt. */
  accepted: PromiseWithResolvers<void>;
}

export class MessageInbox {
  #isOpen = true;
  readonly #interrupts: InterruptPrompt[] = [];
  /** Messages that the agent loop has been given but not yet put into the conversation. */
  readonly #handed = new Map<AgentMessage, QueuedInput>();
  #promptId: string | undefined;

  /** Gives the message to the agent loop, which puts it into the current turn or after it. */
  hand(session: AgentSession, input: QueuedInput): void {
    const message: AgentMessage = {
      role: "user",
      content: [{ type: "text", text: input.content }],
      timestamp: Date.now(),
    };
    this.#handed.set(message, input);
    // The session's own `steer` isn't used, because it would insert the text of skills a second time.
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

  /**
   * Takes back the messages that the agent loop hasn't put into the conversation. Left there, they might wait for ever.
   */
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

  /** From now on, no message can join the query. */
  close(): void {
    this.#isOpen = false;
    for (const { accepted } of this.#interrupts.splice(0)) accepted.reject(createAbortError());
  }
}
