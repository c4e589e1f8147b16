// Starts the dictations of a page. A new one replaces the previous one.
import type { VoiceDictationSettings } from "@velmora/shared/types/voice-dictation.ts";
import { toast } from "sonner";
import type { DictationView } from "./dictation-view.ts";
import { openMicrophone } from "./microphone.ts";
import { Recording } from "./recording.ts";

export interface Recorder {
  /** The last dictation, even if it has ended. */
  recording: Recording | null;
  start(): void;
}

/** Without `show`, nothing is rendered, and messages are shown as notices. */
export function createRecorder(show?: (change: Partial<DictationView>) => void): Recorder {
  let settings: VoiceDictationSettings | undefined;

  async function loadSettings(): Promise<void> {
    const refresh = pageBridge.getVoiceDictationSettings().then((fresh) => {
      settings = fresh;
    });
    if (!settings?.enabled) return refresh;
    refresh.catch((error) => console.warn("[语音输入] 刷新设置失败，继续使用已缓存设置:", error));
  }

  const recorder: Recorder = {
    recording: null,
    start() {
      recorder.recording?.abandon();
      const recording = new Recording({
        openMicrophone,
        loadSettings,
        show: (change) => recorder.recording === recording && show?.(change),
        onFailure: (message) => toast.error(message),
        onNothingRecognized: (message) => !show && toast.info(message),
      });
      recorder.recording = recording;
      void recording.start();
    },
  };
  return recorder;
}
