// A message of the person's with all that it refers to: files, quotes, and whatever stands in its text as a chip.
// Whoever sends it, keeps it waiting, repeats it or changes it takes it apart and puts it together here, so that
// nothing is lost on the way.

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
  /** What the person wrote, with tokens for its chips. */
  text: string;
  /** Taken along beside the text. */
  quotedSelection?: QuotedSelection;
  /** Names the saved attachments for the model. */
  fileReferenceBlock?: string;
  attachments?: SentAttachment[];
  additionalDirectories?: string[];
  /** The result of a workflow, for the agent to read. The message's text is only a notice then. */
  workflowResult?: string;
  /** What the program has put around the message, for instance for one from a chat bot. */
  frame?: { before: string; after: string };
}

/** What the core gets of a message. */
export type ComposedMessage = Pick<AgentSendMessageInput, "userMessage" | "rawUserMessage" | "additionalDirectories"> &
  AgentMessageMentions;

/**
 * Writes a message as the core gets it. Only here are quotes of the conversation written out: before that, they are
 * short tokens.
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
 * A line is a name, a colon and a path. Names may contain a colon, so a rooted path is looked for first. Older messages
 * may have relative ones.
 */
const FILE_LINES = [/^-\s+(.*?):\s+((?:\/|\\\\|[A-Za-z]:[/\\]).+)$/, /^-\s+(.*?):\s+(.+)$/];

export interface AttachedFile {
  filename: string;
  path: string;
}

/** Reads the lines between the marks of a block of attached files. */
export function listAttachedFiles(lines: string): AttachedFile[] {
  return lines.split("\n").flatMap((line) => {
    const match = FILE_LINES.map((pattern) => pattern.exec(line.trim())).find(Boolean);
    const [filename, path] = [match?.[1]?.trim(), match?.[2]?.trim()];
    return filename && path ? [{ filename, path }] : [];
  });
}

/** Takes a message apart that was composed earlier. */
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
