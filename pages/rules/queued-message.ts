// A message that waits until its session's run is over, as pages store it. The core has the same message in its queue.

import type { QueuedAgentMessage } from "@velmora/shared/types/agent-session.ts";
import { WORKFLOW_RESULT_MARKER } from "@velmora/shared/types/workflow.ts";
import { trimMessage } from "@velmora/shared/utils/user-message.ts";
import { type MessageParts, readMessage } from "./message-parts.ts";
import type { QuotedSelection } from "./selection-quotes.ts";

export interface QueuedMessage extends MessageParts {
  /** The core's `queueMessageId`. */
  id: string;
  createdAt: number;
  /** It waits until the person has the session go on, or sends it by itself. */
  isHeld?: boolean;
  /** It waits even if the person has the session go on. */
  isStale?: boolean;
}

type Extras = Pick<MessageParts, "fileReferenceBlock" | "attachments" | "additionalDirectories">;

export function createQueuedMessage(
  text: string,
  id: string,
  createdAt: number,
  quotedSelection?: QuotedSelection,
  extras: Extras = {},
): QueuedMessage {
  const { fileReferenceBlock, attachments, additionalDirectories } = extras;
  return {
    id,
    text: trimMessage(text),
    createdAt,
    ...(quotedSelection && { quotedSelection }),
    ...(fileReferenceBlock && { fileReferenceBlock }),
    ...(attachments?.length && { attachments }),
    ...(additionalDirectories?.length && { additionalDirectories }),
  };
}

/** Reads a message from the core's queue, with everything that it refers to. */
export function readQueuedMessage({ input, queuedAt, isHeld, isStale }: QueuedAgentMessage): QueuedMessage {
  const { rawUserMessage, userMessage, queueMessageId, additionalDirectories } = input;
  if (rawUserMessage?.startsWith(WORKFLOW_RESULT_MARKER)) {
    const notice = rawUserMessage.slice(WORKFLOW_RESULT_MARKER.length);
    return { ...createQueuedMessage(notice, queueMessageId, queuedAt), workflowResult: userMessage };
  }
  const { text, quotedSelection, frame, ...files } = readMessage(rawUserMessage ?? userMessage);
  const extras = { ...files, additionalDirectories };
  const { writtenAt = queuedAt } = input;
  return {
    ...createQueuedMessage(text, queueMessageId, writtenAt, quotedSelection, extras),
    ...(frame && { frame }),
    ...(isHeld && { isHeld }),
    ...(isStale && { isStale }),
  };
}
