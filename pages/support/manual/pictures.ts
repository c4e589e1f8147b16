// Quibby's poses. `scripts/draw-mascot.ts` creates them from the drawings next to them.
import clipboard from "./pictures/quibby-clipboard.webp?no-inline";
import doctor from "./pictures/quibby-doctor.webp?no-inline";
import laptop from "./pictures/quibby-laptop.webp?no-inline";
import wave from "./pictures/quibby-wave.webp?no-inline";

export const POSES = { wave, laptop, clipboard, doctor };
