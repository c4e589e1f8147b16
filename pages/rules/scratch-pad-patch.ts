// The scratch pad is saved twice a second while someone types. To avoid sending megabytes of pasted pictures each time,
// a save only says where they stand in the stored file.
import type { ScratchPadPatch } from "@velmora/shared/channels/scratch-pad.ts";

/** A text that is split so that every second piece is a picture's data address. */
export type Pieces = readonly string[];

interface StoredPad {
  length: number;
  /** The position of each picture in the stored text. */
  pictures: ReadonlyMap<string, number>;
}

export const PASTED_PICTURE = /(data:image\/[\w.+-]+;base64,[\w+/=]*)/;

export function describeStored(pieces: Pieces): StoredPad {
  const pictures = new Map<string, number>();
  let length = 0;
  pieces.forEach((piece, index) => {
    if (index % 2 === 1) pictures.set(piece, length);
    length += piece.length;
  });
  return { length, pictures };
}

export function toPatch(pieces: Pieces, stored: StoredPad): ScratchPadPatch | string {
  if (!stored.pictures.size) return joinPieces(pieces);
  return {
    baseLength: stored.length,
    pieces: pieces.map((piece, index) => {
      const from = index % 2 === 1 ? stored.pictures.get(piece) : undefined;
      return from === undefined ? piece : [from, from + piece.length];
    }),
  };
}

/** Unlike `join`, this doesn't copy the pieces until the text is read. */
export const joinPieces = (pieces: Pieces): string => pieces.reduce((text, piece) => text + piece, "");
