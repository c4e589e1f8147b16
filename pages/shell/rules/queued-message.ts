// A message that waits behind a busy run, as pages keep it. The core holds the same message in its own queue.
import type { QuotedSelection } from "../../files/selection-quotes.ts";

/** An attachment that was saved where the agent can read it. */
export interface SentAttachment {
  filename: string;
  mediaType: string;
  size: number;
  targetPath: string;
}

export interface QueuedMessage {
  /** The core's `queueMessageId`. */
  id: string;
  text: string;
  createdAt: number;
  quotedSelection?: QuotedSelection;
  /** Names the saved attachments for the model. */
  fileReferenceBlock?: string;
  attachments?: SentAttachment[];
  additionalDirectories?: string[];
}

type Extras = Pick<QueuedMessage, "fileReferenceBlock" | "attachments" | "additionalDirectories">;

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
    text: text.trim(),
    createdAt,
    ...(quotedSelection && { quotedSelection }),
    ...(fileReferenceBlock && { fileReferenceBlock }),
    ...(attachments?.length && { attachments }),
    ...(additionalDirectories?.length && { additionalDirectories }),
  };
}
