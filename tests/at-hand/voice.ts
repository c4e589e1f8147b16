// A microphone and a provider for tests of dictation.
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startVoiceProvider } from "../../services/local/voice/test-voice-provider.ts";
import { pcmToWav } from "../../src/main/lib/dictation/audio.ts";
import type { App } from "../app/index.ts";

export async function startVoice() {
  const provider = await startVoiceProvider();
  const folder = mkdtempSync(join(tmpdir(), "velmora-voice-"));
  // The volume and the pitch change, because noise suppression removes a constant tone.
  const samples = Int16Array.from(
    { length: 32_000 },
    (_, at) => 9000 * Math.sin(at / 1500) ** 2 * Math.sin(at / 9 + 40 * Math.sin(at / 900)),
  );
  writeFileSync(join(folder, "voice.wav"), pcmToWav(new Uint8Array(samples.buffer)));
  return {
    ...provider,
    browserFlags: [
      "--use-fake-device-for-media-stream",
      `--use-file-for-fake-audio-capture=${join(folder, "voice.wav")}`,
    ],
    nameIn(app: App, voice = provider.voice) {
      writeFileSync(join(app.dataRoot, "local-service/models.json"), JSON.stringify({ voice }));
    },
    [Symbol.dispose]() {
      provider[Symbol.dispose]();
      rmSync(folder, { recursive: true });
    },
  };
}
