// Dictation: recording in a page, recognition by the personal cloud, and where the text goes.
import type {
  DictationAudioInput,
  DictationCommitResult,
  DictationIndicatorState,
  DictationSessionInput,
  DictationShownEvent,
  DictationStateEvent,
  DictationTranscriptEvent,
  MicrophonePermission,
  VoiceDictationSettings,
} from "../types/voice-dictation.ts";
import type { Nothing } from "./nothing.ts";

export const VOICE_DICTATION_IPC_CHANNELS = {
  GET_SETTINGS: "voice-dictation:get-settings",
  UPDATE_SETTINGS: "voice-dictation:update-settings",
  TEST_CONNECTION: "voice-dictation:test-connection",
  TOGGLE: "voice-dictation:toggle",
  START: "voice-dictation:start",
  SEND_AUDIO: "voice-dictation:send-audio",
  STOP: "voice-dictation:stop",
  CANCEL: "voice-dictation:cancel",
  COMMIT: "voice-dictation:commit",
  HIDE: "voice-dictation:hide",
  RESIZE: "voice-dictation:resize",
  CHECK_MIC_PERMISSION: "voice-dictation:check-mic-permission",
  REQUEST_MIC_PERMISSION: "voice-dictation:request-mic-permission",

  // Events
  SHOWN: "voice-dictation:shown",
  INDICATOR_STATE: "voice-dictation:indicator-state",
  TOGGLE_STOP: "voice-dictation:toggle-stop",
  TRANSCRIPT: "voice-dictation:transcript",
  STATE: "voice-dictation:state",
  INSERT_TEXT: "voice-dictation:insert-text",
} as const;

export interface VoiceDictationRequests {
  "voice-dictation:get-settings": { args: []; reply: VoiceDictationSettings };
  "voice-dictation:update-settings": {
    args: [updates: Partial<VoiceDictationSettings>];
    reply: VoiceDictationSettings;
  };
  "voice-dictation:test-connection": {
    args: [updates: Partial<VoiceDictationSettings>];
    reply: { success: boolean; message: string };
  };
  "voice-dictation:toggle": { args: []; reply: Nothing };
  "voice-dictation:start": { args: [input: DictationSessionInput]; reply: Nothing };
  "voice-dictation:send-audio": { args: [input: DictationAudioInput]; reply: Nothing };
  /** Stays open until the text is there. */
  "voice-dictation:stop": { args: [input: DictationSessionInput]; reply: Nothing };
  "voice-dictation:cancel": { args: [input: DictationSessionInput]; reply: Nothing };
  "voice-dictation:commit": { args: [input: { text: string }]; reply: DictationCommitResult };
  /** The failure is told by the system when another application was the target. */
  "voice-dictation:hide": { args: [end?: { failure: string }]; reply: Nothing };
  "voice-dictation:resize": { args: [input: { height: number }]; reply: Nothing };
  "voice-dictation:check-mic-permission": { args: []; reply: MicrophonePermission };
  "voice-dictation:request-mic-permission": { args: []; reply: MicrophonePermission };
}

export interface VoiceDictationEvents {
  /** To the main window. */
  "voice-dictation:shown": [target: DictationShownEvent];
  /** To the indicator window. */
  "voice-dictation:indicator-state": [state: DictationIndicatorState];
  /** To the main window: end the recording. */
  "voice-dictation:toggle-stop": [];
  /** To the page that dictates. */
  "voice-dictation:transcript": [transcript: DictationTranscriptEvent];
  /** To the page that dictates; "idle" to the main window. */
  "voice-dictation:state": [state: DictationStateEvent];
  /** To the main window: put this into the composer. */
  "voice-dictation:insert-text": [insertion: { text: string }];
}
