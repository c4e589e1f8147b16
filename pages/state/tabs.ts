// The open tabs. The window only shows the tabs of one session, and others are opened from the session list.
import { atom } from "jotai";
import { makeScratchTab, makeTutorialTab, type TabEntry, TUTORIAL_TAB_ID } from "../rules/tabs.ts";
import { sessionMapAtom } from "./session-cells.ts";

export const tabsAtom = atom<TabEntry[]>([makeScratchTab(), makeTutorialTab()]);
export const activeTabIdAtom = atom<string | null>(TUTORIAL_TAB_ID);
export const activeTabAtom = atom((get) => {
  const id = get(activeTabIdAtom);
  return get(tabsAtom).find((tab) => tab.id === id) ?? null;
});
export const activeSessionIdAtom = atom((get) => get(activeTabAtom)?.sessionId ?? null);

/** True after the tabs of the last start were restored. Until then, nothing is saved. */
export const tabsRestoredAtom = atom(false);

/** Whether a session's preview tab was open, and which of its two tabs was shown last. */
export interface PreviewTabState {
  previewTabOpen: boolean;
  lastView: "session" | "preview";
}

export const sessionPreviewTabStateAtom = sessionMapAtom<PreviewTabState>();
