// How other services start, stop and follow agent runs without depending on the agent service, which depends on them. The
// agent service fills the three places while it starts.
import type { AgentSendMessageInput } from "@velmora/shared/types/agent-session.ts";
import type { AgentEventHandler, HeadlessRunCallbacks, RunExtensions } from "./contracts.ts";

export type HeadlessAgentRunner = (
  input: AgentSendMessageInput,
  callbacks: HeadlessRunCallbacks,
  extensions?: RunExtensions,
) => Promise<void>;
export type AgentStopper = (sessionId: string) => Promise<void>;
/** The function that comes back ends the subscription. */
export type AgentEventSubscriber = (handler: AgentEventHandler) => () => void;

let runner: HeadlessAgentRunner | undefined;
let stopper: AgentStopper | undefined;
let subscriber: AgentEventSubscriber | undefined;

export function setHeadlessAgentRunner(run: HeadlessAgentRunner): void {
  runner = run;
}

export function setAgentStopper(stop: AgentStopper): void {
  stopper = stop;
}

export function setAgentEventSubscriber(subscribe: AgentEventSubscriber): void {
  subscriber = subscribe;
}

/** Resolves when the run is over. */
export const runRegisteredHeadlessAgent: HeadlessAgentRunner = async (input, callbacks, extensions) => {
  if (!runner) throw new Error("Agent headless runner 尚未初始化");
  await runner(input, callbacks, extensions);
};

export const stopRegisteredAgent: AgentStopper = async (sessionId) => {
  if (!stopper) throw new Error("Agent stopper 尚未初始化");
  await stopper(sessionId);
};

/** Hears the events of every session. */
export const subscribeRegisteredAgentEvents: AgentEventSubscriber = (handler) => {
  if (!subscriber) throw new Error("Agent event subscriber 尚未初始化");
  return subscriber(handler);
};
