// The scratch pad is saved twice a second while someone types. The megabytes of its pasted pictures don't travel each
// time: a save only says where the file has them already.
import type { ScratchPadPatch } from "@velmora/shared/channels/scratch-pad.ts";

/** A text, cut so that every second piece is the data address of a picture. */
export type Pieces = readonly string[];

export interface StoredPad {
  length: number;
  /** Where each picture begins. */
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

export function toPatch(pieces: Pieces, stored: StoredPad | null): ScratchPadPatch | string {
  if (!stored?.pictures.size) return joinPieces(pieces);
  return {
    baseLength: stored.length,
    pieces: pieces.map((piece, index) => {
      const from = index % 2 === 1 ? stored.pictures.get(piece) : undefined;
      return from === undefined ? piece : [from, from + piece.length];
    }),
  };
}

/** Unlike `join`, this copies nothing until somebody reads the text. */
export const joinPieces = (pieces: Pieces): string => pieces.reduce((text, piece) => text + piece, "");
