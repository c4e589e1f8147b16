// The live messages of a run: adds parts of messages, and whole messages, to the list. A complete message keeps its
// identity, by which views notice that it hasn't changed.
import type { SDKAssistantMessage, SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { AgentStreamDelta } from "@velmora/shared/types/agent-stream.ts";
import { applyAssistantDeltasToPreview } from "@velmora/shared/utils/assistant-preview.ts";
import { createUserMessage } from "@velmora/shared/utils/user-message.ts";
import { isFileRecord } from "./artifacts.ts";

/** What the core tells about the first message of a run that it has started itself. */
export interface StartedByMessage {
  userMessage?: string;
  userMessageUuid?: string;
  /** Set if it had to wait. */
  writtenAt?: number;
  startedAt: number;
}

export function firstMessageOf(start: StartedByMessage): SDKMessage | undefined {
  const { userMessage, userMessageUuid, writtenAt, startedAt } = start;
  if (userMessage === undefined || !userMessageUuid) return undefined;
  const message = createUserMessage(userMessage, userMessageUuid, writtenAt);
  return { ...message, _createdAt: startedAt, _velmoraLiveRunStartedAt: startedAt };
}

/** Returns the same list if it already contains the message. */
export function appendOnce(messages: SDKMessage[], message: SDKMessage | undefined): SDKMessage[] {
  return !message || messages.some((known) => known.uuid === message.uuid) ? messages : [...messages, message];
}

/** The model and provider of the answer, for messages that don't name them. */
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

/** Adds the new parts to their message, which is created first if it isn't in the list. */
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

/**
 * Puts a complete message in the place of its partial one. A complete message that is already in the list isn't
 * replaced, but for the record of changed files: it grows, and belongs to the last answer.
 */
export function storeMessage(messages: SDKMessage[], message: SDKMessage): SDKMessage[] {
  const index = message.uuid ? messages.findLastIndex((known) => known.uuid === message.uuid) : -1;
  const known = messages[index];
  if (!known) return [...messages, message];
  if (isFileRecord(message)) return [...messages.toSpliced(index, 1), message];
  return isPartial(known) || isPartial(message) ? messages.with(index, message) : messages;
}

function isPartial(message: SDKMessage): boolean {
  return message.type === "assistant" && message._partial === true;
}

/**
 * Combines the messages that the core has of a run with those that this page has received. The core's version of a
 * message takes precedence.
 */
export function catchUp(heard: SDKMessage[], produced: SDKMessage[], startedAt: number): SDKMessage[] {
  const known = new Set(produced.map((message) => message.uuid));
  return [
    ...produced.map((message) => ({ _createdAt: startedAt, ...message, _velmoraLiveRunStartedAt: startedAt })),
    ...heard.filter((message) => !known.has(message.uuid)),
  ];
}
