// Which parts of the main window fit side by side. Widths are in pixels.
import type { RailState } from "../state/layout.ts";

const SIDEBAR = 264;
export const RAIL_CLOSED = 44;
const CONTENT = 320;
/** The conversation and the preview side by side. */
const CONTENT_WITH_PREVIEW = 728;

export const DRAWER_WIDTH = 400;

export interface FrameLayout {
  /** The session list is hidden, because there is too little space or because the person has collapsed it. */
  hideList: boolean;
  autoCollapse: boolean;
  collapseTree: boolean;
}

export function computeRailLayout(
  windowWidth: number,
  previewPanelOpen: boolean,
  rail: RailState,
  sidebarCollapsed: boolean,
): FrameLayout {
  const content = previewPanelOpen ? CONTENT_WITH_PREVIEW : CONTENT;
  const railFootprint = rail.expanded ? rail.width : RAIL_CLOSED;
  const autoCollapse = windowWidth < content + rail.width;
  return {
    hideList: sidebarCollapsed || windowWidth < content + railFootprint + SIDEBAR,
    autoCollapse,
    collapseTree: !rail.expanded || autoCollapse,
  };
}

/** What has to close so that the session list fits again: the directory first, then the preview. */
export function makeRoomForList(windowWidth: number, previewPanelOpen: boolean, rail: RailState) {
  const isHidden = (shownRail: RailState) =>
    computeRailLayout(windowWidth, previewPanelOpen, shownRail, false).hideList;
  if (!isHidden(rail)) return { collapseRail: false, closePreview: false };
  return { collapseRail: rail.expanded, closePreview: previewPanelOpen && isHidden({ ...rail, expanded: false }) };
}
