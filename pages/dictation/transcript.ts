// Joins the texts of several recognition sessions to the text of one dictation.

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

export const textOf = ({ earlier, text }: Transcript): string => joinDictationText(earlier, text);

/** Only words in Latin letters need a space between them. */
function joinDictationText(first: string, second: string): string {
  return /[a-z\d]$/i.test(first) && /^[a-z\d]/i.test(second) ? `${first} ${second}` : first + second;
}
