/** The settings for dictation. Only `language` and `outputMode` can be changed. */
export interface VoiceDictationSettings {
  enabled: boolean;
  provider: string;
  /** Empty if the language is recognised automatically. */
  language: string;
  /** "auto", or "velmora-input" for the composer. All other values mean the clipboard. */
  outputMode: string;
  endpointMode: string;
  appId: string;
  accessToken: string;
  resourceId: string;
  customHotwords: string;
}

export interface DictationSessionInput {
  /** An id that the page has chosen. */
  sessionId: string;
}

export interface DictationAudioInput extends DictationSessionInput {
  /** 16-bit little-endian PCM, one channel, 16,000 samples a second. */
  data: ArrayBuffer | Uint8Array;
}

export interface DictationCommitResult {
  /** Where the text was inserted. */
  mode: "velmora-input" | "cursor" | "clipboard";
  success: boolean;
  /** Shown to the user. */
  message: string;
}

export interface MicrophonePermission {
  status: "granted" | "denied" | "not-determined" | "unsupported";
  platform: string;
}

export type DictationStateEvent =
  { status: "idle" } | { sessionId: string; status: "recording" | "stopping" | "error"; message: string };

export interface DictationTranscriptEvent {
  sessionId: string;
  text: string;
  isFinal: true;
}

/** What the small window shows while somebody dictates into another program. */
export interface DictationIndicatorState {
  state: "preparing" | "recording" | "stopping";
  /** The volume, from 0 to 1. */
  volume: number;
  transcript: string;
}

export interface DictationShownEvent {
  routeToVelmoraInput: boolean;
  outputContextId: string;
  sourceInputId?: string;
}
