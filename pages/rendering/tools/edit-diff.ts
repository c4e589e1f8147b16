// Finds the place of an edit in its file, so that the diff can show the file's line numbers.
import type { FileDiffMetadata } from "@pierre/diffs";
import { plainText } from "@velmora/shared/utils/alike-text.ts";

/**
 * Returns the line at which the new text, or else the old one, begins. Undefined if it occurs several times or never. The
 * file may have other quotes or blanks than the call.
 */
export function locateEditLine(fileText: string, oldText: string, newText: string): number | undefined {
  const texts = [fileText, oldText, newText].map((text) => text.replace(/\r\n?/g, "\n"));
  return findLine(texts) ?? findLine(texts.map(plainText));
}

function findLine([file = "", before = "", after = ""]: readonly string[]): number | undefined {
  const place = onlyPlace(file, after) ?? onlyPlace(file, before);
  return place === undefined ? undefined : file.slice(0, place).split("\n").length;
}

function onlyPlace(text: string, part: string): number | undefined {
  const place = part ? text.indexOf(part) : -1;
  return place >= 0 && text.indexOf(part, place + 1) < 0 ? place : undefined;
}

/** Changes the diff's line numbers as if its first line were `line`. */
export function shiftDiffLines(diff: FileDiffMetadata, line: number): FileDiffMetadata {
  const by = line - 1;
  if (by === 0) return diff;
  const hunks = diff.hunks.map((hunk) => ({
    ...hunk,
    deletionStart: hunk.deletionStart + by,
    additionStart: hunk.additionStart + by,
    hunkSpecs: hunk.hunkSpecs?.replace(/^(@@ -)(\d+)(.*? \+)(\d+)/, (_all, minus, from, plus, to) => {
      return `${minus}${Number(from) + by}${plus}${Number(to) + by}`;
    }),
  }));
  // Without a different key, the viewer would reuse its cached result with the old line numbers.
  return { ...diff, hunks, cacheKey: `${diff.cacheKey}:${line}` };
}

/** Identifies a text in the keys of the diff viewer's cache. */
export function hashText(text: string): string {
  let hash = 0;
  for (let index = 0; index < text.length; index++) hash = (Math.imul(hash, 31) + text.charCodeAt(index)) | 0;
  return String(hash >>> 0);
}
