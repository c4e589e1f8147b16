// Quibby's poses. `scripts/draw-mascot.ts` makes them from the drawings beside them.
import clipboard from "./pictures/quibby-clipboard.webp?no-inline";
import doctor from "./pictures/quibby-doctor.webp?no-inline";
import laptop from "./pictures/quibby-laptop.webp?no-inline";
import wave from "./pictures/quibby-wave.webp?no-inline";

export const POSES = { wave, laptop, clipboard, doctor };
