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
import { type ByChannel, request } from "./request.ts";

export const VOICE_DICTATION_REQUESTS = {
  getVoiceDictationSettings: request("voice-dictation:get-settings").as<() => VoiceDictationSettings>(0),
  updateVoiceDictationSettings: request("voice-dictation:update-settings").as<
    (updates: Partial<VoiceDictationSettings>) => VoiceDictationSettings
  >(1),
  /** Always says that only a recording can tell. */
  testVoiceDictationConnection: request("voice-dictation:test-connection").as<
    (updates: Partial<VoiceDictationSettings>) => { success: boolean; message: string }
  >(1),
  /** Starts dictation, or asks the recording page to stop. */
  toggleVoiceDictation: request("voice-dictation:toggle").as<() => Nothing>(0),
  startVoiceDictation: request("voice-dictation:start").as<(input: DictationSessionInput) => Nothing>(1),
  sendVoiceDictationAudio: request("voice-dictation:send-audio").as<(input: DictationAudioInput) => Nothing>(1),
  /** Settles when the text is there; it comes with `onVoiceDictationTranscript`. */
  stopVoiceDictation: request("voice-dictation:stop").as<(input: DictationSessionInput) => Nothing>(1),
  cancelVoiceDictation: request("voice-dictation:cancel").as<(input: DictationSessionInput) => Nothing>(1),
  /** Puts the text where the user wants it. */
  commitVoiceDictation: request("voice-dictation:commit").as<(input: { text: string }) => DictationCommitResult>(1),
  /** The failure is told by the system when another application was the target. */
  hideVoiceDictation: request("voice-dictation:hide").as<(end?: { failure: string }) => Nothing>(1),
  /** Changes nothing. */
  resizeVoiceDictation: request("voice-dictation:resize").as<(input: { height: number }) => Nothing>(1),
  checkMicrophonePermission: request("voice-dictation:check-mic-permission").as<() => MicrophonePermission>(0),
  requestMicrophonePermission: request("voice-dictation:request-mic-permission").as<() => MicrophonePermission>(0),
};

export type VoiceDictationRequests = ByChannel<typeof VOICE_DICTATION_REQUESTS>;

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
