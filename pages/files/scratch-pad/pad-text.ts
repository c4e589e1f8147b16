// The text of the scratch pad. It is loaded when the pad is first shown, and saved even if it isn't shown any more.
import { atom } from "jotai";
import { AutoSave } from "../../drafts/auto-save.ts";
import { describeStored, joinPieces, PASTED_PICTURE, type Pieces, toPatch } from "../../rules/scratch-pad-patch.ts";

const SAVE_DELAY_MS = 500;

/** After an edit, the text is only converted when it is needed, because that takes time. */
export interface PadText {
  readonly markdown: string;
  /** How the pad looks in the editor. Only for texts that come from there. */
  readonly edit?: () => PadEdit;
}

export interface PadEdit {
  toHtml(): string;
  toMarkdown(): Pieces;
  /** The text with which the editor has started. */
  loaded: string;
}

export function toPadText(edit: PadEdit): PadText {
  let markdown: string | undefined;
  return {
    get markdown() {
      markdown ??= joinPieces(edit.toMarkdown());
      return markdown;
    },
    edit: () => edit,
  };
}

/** `knownAt` is when the text was loaded. */
export function openPadText(markdown: string, knownAt: number): AutoSave<PadText> {
  /** The text of the file as it was last loaded or saved. */
  let known = markdown;
  const piecesOf = ({ markdown, edit }: PadText) => edit?.().toMarkdown() ?? markdown.split(PASTED_PICTURE);
  let stored = describeStored(markdown.split(PASTED_PICTURE));
  const read: PadText = { markdown };
  return AutoSave.open({
    place: "scratch-pad",
    read,
    typed: read,
    name: () => "草稿页",
    pauseMs: SAVE_DELAY_MS,
    savesWhileTyping: true,
    isLong: true,
    isSame: (one, other) => one.markdown === other.markdown,
    async write(typed, expected, isLast) {
      if (expected && expected.markdown !== known) return false;
      const pieces = piecesOf(typed);
      // An earlier save may still be on its way, so the last one must not refer to the stored text.
      const content = isLast ? joinPieces(pieces) : toPatch(pieces, stored);
      const sentAt = Date.now();
      if (!(await pageBridge.saveScratchPad(content, sentAt, expected && knownAt))) return false;
      knownAt = sentAt;
      known = typed.markdown;
      stored = describeStored(pieces);
      return true;
    },
    async load() {
      knownAt = Date.now();
      known = await pageBridge.loadScratchPad();
      stored = describeStored(known.split(PASTED_PICTURE));
      return { markdown: known };
    },
    onFailure: (error) => console.error("[ScratchPad] 保存失败", error),
  });
}

/** Null until the file has been loaded. Before that there is no editor, so that nothing can overwrite the file. */
export const padTextAtom = atom<AutoSave<PadText> | null>(null);

/** Rejects if the file exists but can't be read. */
export const loadPadTextAtom = atom(null, async (get, set) => {
  // Another program may have written the file since the pad was last shown.
  const text = get(padTextAtom);
  if (text) return text.reload();
  const knownAt = Date.now();
  const markdown = await pageBridge.loadScratchPad();
  if (!get(padTextAtom)) set(padTextAtom, openPadText(markdown, knownAt));
});
