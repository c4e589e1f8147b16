// A message of the person's and everything that it refers to: files, quotes and the chips in its text. Messages that
// are sent, queued, retried or edited are all composed and read here, so that no part gets lost.

import type { AgentMessageMentions, AgentSendMessageInput } from "@velmora/shared/types/agent-session.ts";
import { WORKFLOW_RESULT_MARKER } from "@velmora/shared/types/workflow.ts";
import { splitBotMessage } from "@velmora/shared/utils/bot-rules.ts";
import { extractMentionTokens } from "@velmora/shared/utils/mention-tokens.ts";
import { trimMessage } from "@velmora/shared/utils/user-message.ts";
import { getMimeTypeForFileName, parentDirectory, uniqueNonEmptyStrings } from "./paths.ts";
import {
  buildQuotedBlock,
  expandAgentHistoryQuoteTokens,
  type QuotedSelection,
  reopenQuotes,
} from "./selection-quotes.ts";

/** An attachment that was saved where the agent can read it. */
export interface SentAttachment {
  filename: string;
  mediaType: string;
  size: number;
  targetPath: string;
}

export interface MessageParts {
  /** What the person wrote. Its chips are written as tokens. */
  text: string;
  /** A quote that stands beside the text, not in it. */
  quotedSelection?: QuotedSelection;
  /** The names and paths of the saved attachments, for the model. */
  fileReferenceBlock?: string;
  attachments?: SentAttachment[];
  additionalDirectories?: string[];
  /** The result of a workflow, for the agent to read. In this case `text` is only a notice for the person. */
  workflowResult?: string;
  /** Texts that the program has put around the message, for instance if it came from a chat bot. */
  frame?: { before: string; after: string };
}

/** The parts of a message that the core gets. */
export type ComposedMessage = Pick<AgentSendMessageInput, "userMessage" | "rawUserMessage" | "additionalDirectories"> &
  AgentMessageMentions;

/**
 * Writes a message in the form that the core gets. Quotes of the conversation, which are short tokens until then, are
 * written out.
 */
export function composeMessage(message: MessageParts): ComposedMessage {
  const { text, quotedSelection, fileReferenceBlock, additionalDirectories, workflowResult, frame } = message;
  if (workflowResult) return { userMessage: workflowResult, rawUserMessage: WORKFLOW_RESULT_MARKER + text };
  const { cleanedText, ...mentions } = extractMentionTokens(text);
  const blocks = [fileReferenceBlock, quotedSelection && buildQuotedBlock(quotedSelection)];
  const write = (said: string) => {
    const whole = [...blocks.map((block) => block?.trim()), trimMessage(said)].filter(Boolean);
    const own = trimMessage(expandAgentHistoryQuoteTokens(whole.join("\n\n")));
    return frame ? frame.before + own + frame.after : own;
  };
  return {
    userMessage: write(cleanedText),
    rawUserMessage: write(text),
    ...(additionalDirectories?.length && { additionalDirectories }),
    ...Object.fromEntries(Object.entries(mentions).filter(([, ids]) => ids.length > 0)),
  };
}

const FILES_BLOCK = /^<attached_files>([\s\S]*?)<\/attached_files>\s*/;
/**
 * Each line is a name, a colon and a path. Names may contain a colon, so the first pattern looks for an absolute path.
 * In older messages paths may be relative.
 */
const FILE_LINES = [/^-\s+(.*?):\s+((?:\/|\\\\|[A-Za-z]:[/\\]).+)$/, /^-\s+(.*?):\s+(.+)$/];

export interface AttachedFile {
  filename: string;
  path: string;
}

/** Reads the lines inside a block of attached files. */
export function listAttachedFiles(lines: string): AttachedFile[] {
  return lines.split("\n").flatMap((line) => {
    const match = FILE_LINES.map((pattern) => pattern.exec(line.trim())).find(Boolean);
    const [filename, path] = [match?.[1]?.trim(), match?.[2]?.trim()];
    return filename && path ? [{ filename, path }] : [];
  });
}

/** Splits a composed message into its parts again. */
export function readMessage(rawUserMessage: string): MessageParts {
  const { own, ...frame } = takeOutOfFrame(rawUserMessage);
  const [fileReferenceBlock = "", files = ""] = FILES_BLOCK.exec(own) ?? [];
  const { text, quote } = reopenQuotes(own.slice(fileReferenceBlock.length));
  const attachments = listAttachedFiles(files).map(({ filename, path }) => ({
    filename,
    mediaType: getMimeTypeForFileName(filename),
    size: 0,
    targetPath: path,
  }));
  return {
    text: trimMessage(text),
    ...(quote && { quotedSelection: quote }),
    ...(fileReferenceBlock && { fileReferenceBlock }),
    ...(attachments.length > 0 && {
      attachments,
      additionalDirectories: uniqueNonEmptyStrings(attachments.map((file) => parentDirectory(file.targetPath))),
    }),
    ...((frame.before || frame.after) && { frame }),
  };
}

const MARK_BEFORE = /^<!--[A-Z]+_WORKFLOW_RESULT-->/;
const MARK_AFTER = /\n?(?:<!--[A-Z]+_SCHEDULED_RUN-->|<media_references>[\s\S]*<\/media_references>\n*)$/;

function takeOutOfFrame(message: string): { before: string; own: string; after: string } {
  const sent = splitBotMessage(message);
  if (sent) return { before: sent.before, own: sent.text, after: sent.after };
  const [before = ""] = MARK_BEFORE.exec(message) ?? [];
  const [after = ""] = MARK_AFTER.exec(message) ?? [];
  return { before, own: message.slice(before.length, message.length - after.length), after };
}
