// The live messages of a run: how pieces of an answer, and whole messages, take their place in the list. A stored
// message is never copied afterwards, since views recognise it by identity.
import type { SDKAssistantMessage, SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { AgentStreamDelta } from "@velmora/shared/types/agent-stream.ts";
import { applyAssistantDeltasToPreview } from "@velmora/shared/utils/assistant-preview.ts";

/** What a run started elsewhere tells about the message that began it. */
export interface StartedByMessage {
  userMessage?: string;
  userMessageUuid?: string;
  startedAt: number;
}

export function buildExternalRunUserMessage(run: StartedByMessage): SDKMessage | undefined {
  if (run.userMessage === undefined || !run.userMessageUuid) return undefined;
  return {
    type: "user",
    uuid: run.userMessageUuid,
    message: { content: [{ type: "text", text: run.userMessage }] },
    parent_tool_use_id: null,
    _createdAt: run.startedAt,
    _velmoraLiveRunStartedAt: run.startedAt,
  };
}

/** The same list when the message is already in it. */
export function appendOnce(messages: SDKMessage[], message: SDKMessage | undefined): SDKMessage[] {
  return !message || messages.some((known) => known.uuid === message.uuid) ? messages : [...messages, message];
}

/** Where the answer comes from, for messages that don't say so themselves. */
export interface MessageOrigin {
  _channelModelId?: string;
  _channelProvider?: string;
}

export function createPartialAssistantMessage(
  delta: Pick<AgentStreamDelta, "uuid" | "session_id" | "runStartedAt">,
  extra: Partial<SDKAssistantMessage>,
): SDKAssistantMessage {
  return {
    type: "assistant",
    message: { content: [] },
    parent_tool_use_id: null,
    session_id: delta.session_id,
    uuid: delta.uuid,
    _partial: true,
    _createdAt: delta.runStartedAt ?? Date.now(),
    ...extra,
  };
}

/** Writes the pieces into their message, which begins as an empty one. */
export function applyDelta(messages: SDKMessage[], delta: AgentStreamDelta, origin: MessageOrigin): SDKMessage[] {
  const { runStartedAt } = delta;
  const index = messages.findLastIndex(
    (message) =>
      message.uuid === delta.uuid && (runStartedAt === undefined || message._velmoraLiveRunStartedAt === runStartedAt),
  );
  const target = messages[index];
  const run = runStartedAt === undefined ? {} : { _velmoraLiveRunStartedAt: runStartedAt };
  const base = target?.type === "assistant" ? target : createPartialAssistantMessage(delta, { ...origin, ...run });
  const written = applyAssistantDeltasToPreview(base, delta.deltas);
  return index < 0 ? [...messages, written] : messages.with(index, written);
}

/** A whole message takes the place of its preview. The same message twice changes nothing. */
export function storeMessage(messages: SDKMessage[], message: SDKMessage): SDKMessage[] {
  const index = message.uuid ? messages.findLastIndex((known) => known.uuid === message.uuid) : -1;
  const known = messages[index];
  if (!known) return [...messages, message];
  return isPartial(known) || isPartial(message) ? messages.with(index, message) : messages;
}

function isPartial(message: SDKMessage): boolean {
  return message.type === "assistant" && message._partial === true;
}

/**
 * Joins what the core says a run has produced so far with what this page has received of it. Where both differ, the
 * core's counts.
 */
export function catchUp(heard: SDKMessage[], produced: SDKMessage[], startedAt: number): SDKMessage[] {
  const known = new Set(produced.map((message) => message.uuid));
  return [
    ...produced.map((message) => ({ _createdAt: startedAt, ...message, _velmoraLiveRunStartedAt: startedAt })),
    ...heard.filter((message) => !known.has(message.uuid)),
  ];
}
