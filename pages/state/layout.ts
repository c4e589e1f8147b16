// The open panels and their sizes.
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { atom } from "jotai";
import { applyUpdate, isBoolean, isNumberBetween, isOneOf, storedAtom, type Update } from "./cells.ts";
import { onSessionForgotten, sessionFamily, sessionMapAtom } from "./session-cells.ts";
import { currentAgentSessionAtom, currentAgentSessionIdAtom, currentWorkspaceIdAtom } from "./sessions.ts";

export const sidebarCollapsedAtom = storedAtom("velmora-sidebar-collapsed", false, isBoolean);
/** The height of the workspace list in the workspace manager, in pixels. */
export const workspaceListHeightAtom = storedAtom("velmora-workspace-list-height", 120, isNumberBetween(80, 400));
/** The conversation's share of the width while another pane is open. */
export const previewSplitRatioAtom = storedAtom("velmora-preview-split-ratio", 0.5, isNumberBetween(0.3, 0.8));
/** The preview's share of the width on the right side while the scratch pad is open next to it. */
export const rightWorkspaceSplitRatioAtom = storedAtom(
  "velmora-right-workspace-split-ratio",
  0.58,
  isNumberBetween(0.3, 0.7),
);
export const processGroupsKeepExpandedAtom = storedAtom("velmora-agent-process-groups-keep-expanded", false, isBoolean);
/** Whether file previews open next to the conversation or in a tab. */
export const previewModePrefAtom = storedAtom<"split" | "tab">(
  "velmora-preview-mode-pref",
  "split",
  isOneOf<"split" | "tab">("split", "tab"),
);
export const previewCodeWrapAtom = storedAtom("velmora-preview-code-wrap", false, isBoolean);
export const diffViewModeAtom = atom<"split" | "unified">("unified");
/** Whether the headings of Markdown files are listed next to them. */
export const documentOutlineOpenAtom = atom(true);

// The side panel of each session. Setting it to open is a request: the frame opens the corresponding pane, and resets
// the value.

export const sidePanelOpenBySessionAtom = storedAtom<Record<string, unknown>>(
  "velmora-agent-sidepanel-open-by-session",
  {},
  isRecord,
);
onSessionForgotten((set, id) => {
  set(sidePanelOpenBySessionAtom, (panels) => {
    if (!(id in panels)) return panels;
    const { [id]: _forgotten, ...rest } = panels;
    return rest;
  });
});
export const sidePanelOpenAtomFamily = sessionFamily((id) =>
  atom(
    (get) => get(sidePanelOpenBySessionAtom)[id] === true,
    (_get, set, open: boolean) => set(sidePanelOpenBySessionAtom, (panels) => ({ ...panels, [id]: open })),
  ),
);
export const currentSidePanelOpenAtom = atom(
  (get) => {
    const id = get(currentAgentSessionIdAtom);
    return id ? get(sidePanelOpenAtomFamily(id)) : false;
  },
  (get, set, open: boolean) => {
    const id = get(currentAgentSessionIdAtom);
    if (id) set(sidePanelOpenAtomFamily(id), open);
  },
);
export const sidePanelTabAtom = sessionMapAtom<string>();

// The file panel, with separate settings for each workspace

export interface RailState {
  expanded: boolean;
  width: number;
}

const RAIL_DEFAULT: RailState = { expanded: false, width: 300 };
export const RAIL_WIDTHS = { smallest: 240, largest: 420 };

export const directoryLayoutAtom = storedAtom<Record<string, unknown>>("personal-project-directory", {}, isRecord);

/** The workspace of the open session. Sessions without a workspace share the key "temporary". */
export const currentWorkspaceKeyAtom = atom((get) => {
  const workspaceId = get(currentAgentSessionIdAtom)
    ? get(currentAgentSessionAtom)?.workspaceId
    : get(currentWorkspaceIdAtom);
  return workspaceId ?? "temporary";
});

export const directoryRailStateAtom = atom(
  (get): RailState => readRailState(get(directoryLayoutAtom)[get(currentWorkspaceKeyAtom)]),
  (get, set, update: Update<Partial<RailState>>) => {
    const previous = get(directoryRailStateAtom);
    const changes = applyUpdate<Partial<RailState>>(previous, update);
    const width = Math.min(RAIL_WIDTHS.largest, Math.max(RAIL_WIDTHS.smallest, changes.width ?? previous.width));
    const key = get(currentWorkspaceKeyAtom);
    set(directoryLayoutAtom, (layouts) => ({ ...layouts, [key]: { ...previous, ...changes, width } }));
  },
);

function readRailState(stored: unknown): RailState {
  if (!isRecord(stored)) return RAIL_DEFAULT;
  const { expanded, width } = stored;
  return { expanded: expanded === true, width: typeof width === "number" ? width : RAIL_DEFAULT.width };
}
