import { useStore } from "jotai";
import type { Store } from "jotai/vanilla";
import { useEffect } from "react";
import { describeStored, joinPieces, toPatch } from "../../rules/scratch-pad-patch.ts";
import { SCRATCH_TAB_ID } from "../../rules/tabs.ts";
import {
  type ScratchPadEdit,
  scratchPadContentAtom,
  scratchPadEditAtom,
  scratchPadSaveFailsAtom,
  scratchPadStoredAtom,
} from "../../state/scratch-pad.ts";
import { activeTabIdAtom } from "../../state/tabs.ts";

/**
 * Saves the scratch pad, even if it isn't shown any more. It is loaded by its own page, so that it doesn't slow down
 * the start.
 */
export function ScratchPadInitializer() {
  const store = useStore();
  useEffect(() => saveEdits(store), [store]);
  useEffect(() => noteWhetherActive(store), [store]);
  return null;
}

const SAVE_DELAY = 500;
const RETRY_DELAY = 2000;

function saveEdits(store: Store): () => void {
  let saved: ScratchPadEdit | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isMounted = true;
  const unsaved = () => (store.get(scratchPadEditAtom) === saved ? null : store.get(scratchPadEditAtom));

  // Further edits don't delay a planned save. Otherwise nothing would be saved while the person is typing without a
  // pause.
  const saveSoon = (delay = SAVE_DELAY) => {
    if (isMounted && unsaved()) timer ??= setTimeout(save, delay);
  };
  const save = async () => {
    const edit = unsaved();
    const isWritten = !edit || (await write(edit));
    timer = undefined;
    store.set(scratchPadSaveFailsAtom, !isWritten);
    saveSoon(isWritten ? SAVE_DELAY : RETRY_DELAY);
  };
  const write = async (edit: ScratchPadEdit) => {
    try {
      store.set(scratchPadContentAtom, edit.toHtml());
      const [pieces, before, stored] = [edit.toMarkdown(), saved, store.get(scratchPadStoredAtom)];
      store.set(scratchPadStoredAtom, null);
      if (!(await pageBridge.saveScratchPad(toPatch(pieces, stored)))) throw new Error("文件没有写入");
      // A newer synchronous save may have finished before this one.
      if (saved !== before) return true;
      saved = edit;
      store.set(scratchPadStoredAtom, describeStored(pieces));
      return true;
    } catch (error) {
      console.error("[ScratchPad] 保存失败", error);
      return false;
    }
  };
  const saveNow = () => {
    const edit = unsaved();
    if (!edit || !pageBridge.saveScratchPadSync(joinPieces(edit.toMarkdown()))) return;
    saved = edit;
    store.set(scratchPadStoredAtom, null);
  };

  const unsubscribe = store.sub(scratchPadEditAtom, () => saveSoon());
  window.addEventListener("beforeunload", saveNow);
  return () => {
    isMounted = false;
    clearTimeout(timer);
    unsubscribe();
    window.removeEventListener("beforeunload", saveNow);
  };
}

function noteWhetherActive(store: Store): () => void {
  let wasActive = false;
  return store.sub(activeTabIdAtom, () => {
    const scratchPadActive = store.get(activeTabIdAtom) === SCRATCH_TAB_ID;
    if (scratchPadActive === wasActive) return;
    wasActive = scratchPadActive;
    pageBridge
      .updateSettings({ scratchPadActive })
      .catch((error) => console.error("[ScratchPad] 保存设置失败:", error));
  });
}
