// A message that waits behind a busy run, as pages keep it. The core holds the same message in its own queue.

import type { QueuedAgentMessage } from "@velmora/shared/types/agent-session.ts";
import { WORKFLOW_RESULT_MARKER } from "@velmora/shared/types/workflow.ts";
import { getMimeTypeForFileName } from "./paths.ts";
import { type QuotedSelection, reopenQuotes } from "./selection-quotes.ts";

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
  /** Of a workflow's result, whose text is only its notice: what the agent is to read. */
  workflowResult?: string;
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

const FILES_BLOCK = /^<attached_files>([\s\S]*?)<\/attached_files>\s*/;
const FILE_LINE = /^- (.*?): (.+)$/gm;

/** Of a message that only the core still knows, with everything that went along with it. */
export function readQueuedMessage({ input, queuedAt }: QueuedAgentMessage): QueuedMessage {
  const { rawUserMessage, userMessage, queueMessageId, additionalDirectories } = input;
  const message = (rawUserMessage ?? userMessage).replace(WORKFLOW_RESULT_MARKER, "");
  const [fileReferenceBlock = "", files = ""] = FILES_BLOCK.exec(message) ?? [];
  const { text, quote } = reopenQuotes(message.slice(fileReferenceBlock.length));
  const attachments = [...files.matchAll(FILE_LINE)].map(([, filename = "", targetPath = ""]) => ({
    filename,
    mediaType: getMimeTypeForFileName(filename),
    size: 0,
    targetPath,
  }));
  const extras = { fileReferenceBlock, attachments, additionalDirectories };
  return {
    ...createQueuedMessage(text, queueMessageId, queuedAt, quote, extras),
    ...(rawUserMessage?.startsWith(WORKFLOW_RESULT_MARKER) && { workflowResult: userMessage }),
  };
}
