import { useAtom, useAtomValue, useSetAtom } from "jotai";
import { useSyncExternalStore } from "react";
import { computeRailLayout, DRAWER_WIDTH, makeRoomForList, RAIL_CLOSED } from "../../rules/frame-layout.ts";
import { setMapKey } from "../../state/collections.ts";
import { currentPreviewPanelOpenAtom, previewPanelOpenAtom } from "../../state/files.ts";
import { projectRailStateAtom, sidebarCollapsedAtom } from "../../state/layout.ts";
import { sidebarSectionAtom, sideDrawerAtom } from "../../state/navigation.ts";
import { activeTabAtom } from "../../state/tabs.ts";
import { isNewWorkAtom } from "./new-work.ts";

const DEFAULT_WIDTH = 1440;
/** At its smallest, the composer of a running work has no room for all its buttons. */
const ROOM_BESIDE_DRAWER = 120;

function followWindowSize(notify: () => void): () => void {
  window.addEventListener("resize", notify);
  return () => window.removeEventListener("resize", notify);
}

/** Gives the work list up where there is no room for it, and makes room when the person wants it back. */
export function useFrameLayout() {
  const windowWidth = useSyncExternalStore(followWindowSize, () => window.innerWidth || DEFAULT_WIDTH);
  const [drawer, setDrawer] = useAtom(sideDrawerAtom);
  const width = windowWidth - (drawer ? DRAWER_WIDTH + ROOM_BESIDE_DRAWER : 0);
  const isWork = useAtomValue(sidebarSectionAtom) === "work";
  const tab = useAtomValue(activeTabAtom);
  const isNewWork = useAtomValue(isNewWorkAtom);
  const hasPreview = useAtomValue(currentPreviewPanelOpenAtom);
  const setPreviewOpen = useSetAtom(previewPanelOpenAtom);
  const [rail, setRail] = useAtom(projectRailStateAtom);
  const [isCollapsed, setCollapsed] = useAtom(sidebarCollapsedAtom);

  // A new work has the room for it already, so that nothing moves with the first message.
  const hasRail = isWork && (isNewWork || tab?.type === "agent" || tab?.type === "preview");
  const isReading = hasRail && !isNewWork && hasPreview && tab?.type === "agent";
  const shownRail = hasRail ? rail : { ...rail, expanded: false };
  const { hideList, collapseTree, autoCollapse } = computeRailLayout(width, isReading, shownRail, isCollapsed);

  const expandList = () => {
    // The drawer is the first to give way.
    if (computeRailLayout(width, isReading, shownRail, false).hideList) setDrawer(null);
    const { collapseRail, closePreview } = makeRoomForList(windowWidth, isReading, shownRail);
    if (collapseRail) setRail({ expanded: false });
    if (closePreview && tab) setPreviewOpen((panels) => setMapKey(panels, tab.sessionId, false));
    setCollapsed(false);
  };
  const railRoom = hasRail && isNewWork ? (collapseTree ? RAIL_CLOSED : rail.width) : 0;
  const shown = hasRail && !isNewWork && { collapsed: collapseTree, narrow: autoCollapse };
  return { hideList, isReading, expandList, rail: shown, railRoom };
}
