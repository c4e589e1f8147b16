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

/** If `isEmbedded`, the page doesn't render the messages, so all of them are shown as notices. */
export function createRecorder(show: (change: Partial<DictationView>) => void, isEmbedded: boolean): Recorder {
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
        show: (change) => recorder.recording === recording && show(change),
        onFailure: (message) => toast.error(message),
        onEarlyEnd: (message) => toast.warning(message, { duration: 10_000 }),
        onNothingRecognized: (message) => isEmbedded && toast.info(message),
      });
      recorder.recording = recording;
      void recording.start();
    },
  };
  return recorder;
}
