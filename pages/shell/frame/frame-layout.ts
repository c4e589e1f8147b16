// Determines which side panels fit next to the open session: the session list on the left, and the files of the
// workspace on the right.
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
/** Space that is kept for the session next to the drawer, so that all buttons of a running session's composer fit. */
const ROOM_BESIDE_DRAWER = 120;

const readWindowWidth = () => window.innerWidth || DEFAULT_WIDTH;
const windowWidthAtom = atomWithLazy(readWindowWidth);
windowWidthAtom.onMount = (setWidth) => {
  const update = () => setWidth(readWindowWidth());
  update();
  window.addEventListener("resize", update);
  return () => window.removeEventListener("resize", update);
};

/** The panels that are open, before any are hidden for lack of space. */
const frameContentAtom = atom((get) => {
  const tab = get(activeTabAtom);
  const isNewSession = get(isNewSessionAtom);
  const rail = get(directoryRailStateAtom);
  // A new session has no file panel yet, but its space is reserved, so that nothing moves when the first message is
  // sent.
  const hasRail =
    get(sidebarSectionAtom) === "work" && (isNewSession || tab?.type === "agent" || tab?.type === "preview");
  const isReading = hasRail && !isNewSession && tab?.type === "agent" && get(currentPreviewPanelOpenAtom);
  const hasBrowser = hasRail && tab?.type === "agent" && isBrowserOpen(get, tab.sessionId);
  return {
    isNewSession,
    hasRail,
    rail: hasRail ? rail : { ...rail, expanded: false },
    isReading,
    /** Whether a pane next to the session needs as much space as the session itself. */
    isSplit: isReading || hasBrowser || (hasRail && get(scratchPadSplitOpenAtom)),
  };
});

/** The width of the window without the drawer. */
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
 * Shows the session list. If there isn't enough space, this first closes the drawer, then the file panel, and then the
 * pane next to the session.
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
