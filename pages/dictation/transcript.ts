// Joins the texts of several recognition sessions to the text of one dictation.
import { needsBlank } from "../rules/join-words.ts";

export interface Transcript {
  /** The text of all sessions before the last one. */
  earlier: string;
  sessionId: string;
  text: string;
}

export const NO_TRANSCRIPT: Transcript = { earlier: "", sessionId: "", text: "" };

export function mergeTranscript(transcript: Transcript, sessionId: string, text: string): Transcript {
  if (!text.trim()) return transcript;
  return { earlier: sessionId === transcript.sessionId ? transcript.earlier : textOf(transcript), sessionId, text };
}

export const textOf = ({ earlier, text }: Transcript): string =>
  needsBlank(earlier, text) ? `${earlier} ${text}` : earlier + text;
