// Closes the drawer when another session is selected, and opens the drawer or the file panel when the session's side
// panel is requested.
import { useAtom, useAtomValue, useSetAtom, useStore } from "jotai";
import { useEffect, useEffectEvent } from "react";
import { currentSidePanelOpenAtom, sidePanelTabAtom } from "../../state/layout.ts";
import { sidebarSectionAtom, sideDrawerAtom } from "../../state/navigation.ts";
import { currentAgentSessionIdAtom } from "../../state/sessions.ts";
import { useRailOpening } from "../rail/rail-opening.ts";

export function useSidePanelRequests(): void {
  const store = useStore();
  const section = useAtomValue(sidebarSectionAtom);
  const sessionId = useAtomValue(currentAgentSessionIdAtom);
  const setDrawer = useSetAtom(sideDrawerAtom);
  const [isRequested, setRequested] = useAtom(currentSidePanelOpenAtom);
  const [, setRailOpen] = useRailOpening();
  const openRail = useEffectEvent(() => setRailOpen(true));
  // biome-ignore lint/correctness/useExhaustiveDependencies: closes the drawer whenever the page or the session changes
  useEffect(() => setDrawer(null), [section, sessionId, setDrawer]);
  useEffect(() => {
    if (!isRequested || !sessionId) return;
    const tab = store.get(sidePanelTabAtom).get(sessionId);
    if (tab === "chat") setDrawer("questions");
    else if (tab !== "changes") openRail();
    setRequested(false);
  }, [store, isRequested, sessionId, setDrawer, setRequested]);
}
