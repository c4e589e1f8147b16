// The sounds of reminders. Each consists of two short synthesized notes, so no sound files are needed.
import type { ReminderKind } from "@velmora/shared/types/settings.ts";

export type NotificationSound = "lite" | "ding-dong" | "quiet" | "none";

export const DEFAULT_NOTIFICATION_SOUNDS: Record<ReminderKind, NotificationSound> = {
  taskComplete: "lite",
  permissionRequest: "ding-dong",
  exitPlanMode: "ding-dong",
};

/** Ids from earlier versions that may still be stored in the settings. */
const OLDER_SOUNDS: Record<string, NotificationSound> = {
  none: "none",
  "ding-dong": "ding-dong",
  discord: "ding-dong",
  "down-power": "ding-dong",
  quiet: "quiet",
  food: "quiet",
};

export function normalizeNotificationSound(id: string | undefined): NotificationSound {
  return (id && Object.hasOwn(OLDER_SOUNDS, id) && OLDER_SOUNDS[id]) || "lite";
}

interface Cue {
  notes: [first: number, second: number];
  wave: OscillatorType;
  /** Whether the pitch of each note drops by half. */
  glides?: boolean;
}

const CUES: Record<Exclude<NotificationSound, "none">, Cue> = {
  lite: { notes: [880, 1320], wave: "sine" },
  "ding-dong": { notes: [330, 260], wave: "triangle" },
  quiet: { notes: [1200, 600], wave: "sine", glides: true },
};

const SILENCE = 0.0001;
const LOUDNESS = 0.1;
/** In seconds. */
const TIMES = { between: 0.12, rise: 0.008, glide: 0.17, fade: 0.22, stop: 0.24 };

/** In milliseconds. */
const LONGEST_WAIT = 300;

let context: AudioContext | null = null;
/** The sounds that are about to play or playing. Without any the context rests: a running one keeps the device busy. */
let soundCount = 0;

/** Never rejects, because the reminder is also shown without a sound. */
export async function playNotificationSound(id: string | undefined): Promise<void> {
  const sound = normalizeNotificationSound(id);
  if (sound === "none") return;
  try {
    // This call makes the browser start its audio service in the background. Otherwise, creating the context would
    // block the page.
    if (!context) await navigator.mediaDevices.enumerateDevices();
    context ??= openAudio();
    const audio = context;
    soundCount += 1;
    const end = () => {
      soundCount -= 1;
      if (soundCount === 0) void audio.suspend();
    };
    if (!(await isAwake(audio))) return end();
    const { notes, wave, glides = false } = CUES[sound];
    const [, last] = notes.map((pitch, index) =>
      playNote(audio, pitch, audio.currentTime + index * TIMES.between, wave, glides),
    );
    last?.addEventListener("ended", end);
  } catch (error) {
    console.error("[通知] 播放通知音失败:", id, error);
  }
}

/**
 * Returns false if the browser doesn't play audio yet because the person hasn't interacted with the page. The browser
 * doesn't report this.
 */
async function isAwake(audio: AudioContext): Promise<boolean> {
  // Also if it is running, because it may be about to rest.
  await Promise.race([audio.resume(), new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT))]);
  return audio.state === "running";
}

function openAudio(): AudioContext {
  const opened = new AudioContext();
  window.addEventListener("pagehide", () => void opened.close(), { once: true });
  return opened;
}

function playNote(audio: AudioContext, pitch: number, at: number, wave: OscillatorType, glides: boolean) {
  const note = audio.createOscillator();
  const volume = audio.createGain();
  note.type = wave;
  note.frequency.setValueAtTime(pitch, at);
  if (glides) note.frequency.exponentialRampToValueAtTime(pitch / 2, at + TIMES.glide);
  volume.gain.setValueAtTime(SILENCE, at);
  volume.gain.exponentialRampToValueAtTime(LOUDNESS, at + TIMES.rise);
  volume.gain.exponentialRampToValueAtTime(SILENCE, at + TIMES.fade);
  note.connect(volume).connect(audio.destination);
  note.onended = () => {
    note.disconnect();
    volume.disconnect();
  };
  note.start(at);
  note.stop(at + TIMES.stop);
  return note;
}
