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
  /** Only answers that a recording is necessary to test the connection. */
  testVoiceDictationConnection: request("voice-dictation:test-connection").as<
    (updates: Partial<VoiceDictationSettings>) => { success: boolean; message: string }
  >(1),
  /** Starts dictation, or asks the page that is recording to stop. */
  toggleVoiceDictation: request("voice-dictation:toggle").as<() => Nothing>(0),
  startVoiceDictation: request("voice-dictation:start").as<(input: DictationSessionInput) => Nothing>(1),
  sendVoiceDictationAudio: request("voice-dictation:send-audio").as<(input: DictationAudioInput) => Nothing>(1),
  /** Answered when the text is complete. The text itself is sent to `onVoiceDictationTranscript`. */
  stopVoiceDictation: request("voice-dictation:stop").as<(input: DictationSessionInput) => Nothing>(1),
  cancelVoiceDictation: request("voice-dictation:cancel").as<(input: DictationSessionInput) => Nothing>(1),
  /** Inserts the text where the user wants it. */
  commitVoiceDictation: request("voice-dictation:commit").as<(input: { text: string }) => DictationCommitResult>(1),
  /** If the text was meant for another application, the system shows the failure in a notification. */
  hideVoiceDictation: request("voice-dictation:hide").as<(end?: { failure: string }) => Nothing>(1),
  /** Has no effect. */
  resizeVoiceDictation: request("voice-dictation:resize").as<(input: { height: number }) => Nothing>(1),
  checkMicrophonePermission: request("voice-dictation:check-mic-permission").as<() => MicrophonePermission>(0),
  requestMicrophonePermission: request("voice-dictation:request-mic-permission").as<() => MicrophonePermission>(0),
};

export type VoiceDictationRequests = ByChannel<typeof VOICE_DICTATION_REQUESTS>;

export interface VoiceDictationEvents {
  /** Sent to the main window. */
  "voice-dictation:shown": [target: DictationShownEvent];
  /** Sent to the indicator window. */
  "voice-dictation:indicator-state": [state: DictationIndicatorState];
  /** Tells the main window to end the recording. */
  "voice-dictation:toggle-stop": [];
  /** Sent to the page that dictates. */
  "voice-dictation:transcript": [transcript: DictationTranscriptEvent];
  /** Sent to the page that dictates. Only "idle" is sent to the main window. */
  "voice-dictation:state": [state: DictationStateEvent];
  /** Tells the main window to insert this text into the composer. */
  "voice-dictation:insert-text": [insertion: { text: string }];
}
