import { useStore } from "jotai";
import type { Store } from "jotai/vanilla";
import { useEffect } from "react";
import { SCRATCH_TAB_ID } from "../../rules/tabs.ts";
import { settingAtom } from "../../state/settings.ts";
import { activeTabIdAtom } from "../../state/tabs.ts";

export function ScratchPadInitializer() {
  const store = useStore();
  useEffect(() => noteWhetherActive(store), [store]);
  return null;
}

function noteWhetherActive(store: Store): () => void {
  let wasActive = false;
  return store.sub(activeTabIdAtom, () => {
    const scratchPadActive = store.get(activeTabIdAtom) === SCRATCH_TAB_ID;
    if (scratchPadActive === wasActive) return;
    wasActive = scratchPadActive;
    void store.set(settingAtom("scratchPadActive"), scratchPadActive);
  });
}
