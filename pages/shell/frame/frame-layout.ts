// What the frame has room for beside the open session: the session list at its left, and the workspace directory at its
// right.
import { atom } from "jotai";
import { atomWithLazy } from "jotai/utils";
import { isBrowserOpen, minimizeBrowserAtom } from "../../browser/cells.ts";
import { computeRailLayout, DRAWER_WIDTH, makeRoomForList, RAIL_CLOSED } from "../../rules/frame-layout.ts";
import { setMapKey } from "../../state/collections.ts";
import { currentPreviewPanelOpenAtom, previewPanelOpenAtom } from "../../state/files.ts";
import { directoryRailStateAtom, sidebarCollapsedAtom } from "../../state/layout.ts";
import { sidebarSectionAtom, sideDrawerAtom } from "../../state/navigation.ts";
import { closeScratchPadSplitAtom, scratchPadSplitOpenAtom } from "../../state/scratch-pad.ts";
import { activeTabAtom } from "../../state/tabs.ts";
import { isNewSessionAtom } from "./new-session.ts";

const DEFAULT_WIDTH = 1440;
/** At its smallest, the composer of a running session has no room for all its buttons. */
const ROOM_BESIDE_DRAWER = 120;

const readWindowWidth = () => window.innerWidth || DEFAULT_WIDTH;
const windowWidthAtom = atomWithLazy(readWindowWidth);
windowWidthAtom.onMount = (setWidth) => {
  const update = () => setWidth(readWindowWidth());
  update();
  window.addEventListener("resize", update);
  return () => window.removeEventListener("resize", update);
};

/** What stands in the frame, before anything gives way. */
const frameContentAtom = atom((get) => {
  const tab = get(activeTabAtom);
  const isNewSession = get(isNewSessionAtom);
  const rail = get(directoryRailStateAtom);
  // A new session has no directory yet, but keeps its room free, so that nothing moves with the first message.
  const hasRail =
    get(sidebarSectionAtom) === "work" && (isNewSession || tab?.type === "agent" || tab?.type === "preview");
  const isReading = hasRail && !isNewSession && tab?.type === "agent" && get(currentPreviewPanelOpenAtom);
  const hasBrowser = hasRail && tab?.type === "agent" && isBrowserOpen(get, tab.sessionId);
  return {
    isNewSession,
    hasRail,
    rail: hasRail ? rail : { ...rail, expanded: false },
    isReading,
    /** Something stands beside the session, and needs as much room as the session itself. */
    isSplit: isReading || hasBrowser || (hasRail && get(scratchPadSplitOpenAtom)),
  };
});

/** The window without the drawer. */
const frameWidthAtom = atom(
  (get) => get(windowWidthAtom) - (get(sideDrawerAtom) ? DRAWER_WIDTH + ROOM_BESIDE_DRAWER : 0),
);

export const frameLayoutAtom = atom((get) => {
  const { isNewSession, hasRail, rail, isReading, isSplit } = get(frameContentAtom);
  const { hideList, collapseTree, autoCollapse } = computeRailLayout(
    get(frameWidthAtom),
    isSplit,
    rail,
    get(sidebarCollapsedAtom),
  );
  const railWidth = collapseTree ? RAIL_CLOSED : rail.width;
  return {
    hideList,
    isReading,
    rail: hasRail && !isNewSession && { collapsed: collapseTree, narrow: autoCollapse },
    railRoom: hasRail && isNewSession ? railWidth : 0,
  };
});

/**
 * Shows the session list again. Where there is no room for it, first the drawer closes, then the directory, and then
 * what stands beside the session.
 */
export const expandListAtom = atom(null, (get, set) => {
  const { rail, isSplit } = get(frameContentAtom);
  const tab = get(activeTabAtom);
  if (computeRailLayout(get(frameWidthAtom), isSplit, rail, false).hideList) set(sideDrawerAtom, null);
  const { collapseRail, closePreview } = makeRoomForList(get(windowWidthAtom), isSplit, rail);
  if (collapseRail) set(directoryRailStateAtom, { expanded: false });
  if (closePreview && tab) {
    set(previewPanelOpenAtom, (panels) => setMapKey(panels, tab.sessionId, false));
    if (isBrowserOpen(get, tab.sessionId)) set(minimizeBrowserAtom, tab.sessionId, true);
    if (get(scratchPadSplitOpenAtom)) set(closeScratchPadSplitAtom);
  }
  set(sidebarCollapsedAtom, false);
});
