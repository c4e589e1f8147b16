// Every page of the window. A page is loaded when it is first shown; a new one is a line in these tables.

import type { Getter } from "jotai";
import { type ComponentType, lazy } from "react";
import { isBrowserOpen } from "../browser/cells.ts";
import type { TabType } from "../rules/tabs.ts";
import { previewPanelOpenAtom } from "../state/files.ts";
import type { MainView } from "../state/navigation.ts";
import { scratchPadSplitOpenAtom } from "../state/scratch-pad.ts";
import { ManualTabPage } from "../support/manual/manual-loaders.tsx";
import { SessionPage } from "./tabs/session-page.tsx";

type LazyPage<Props> = ReturnType<typeof lazy<ComponentType<Props>>>;

/** Large screens beside the work area, which "conversations" shows. */
export const MAIN_VIEW_PAGES: Record<Exclude<MainView, "conversations">, LazyPage<object>> = {
  "personal-agents": lazy(async () => ({
    default: (await import("../capabilities/capabilities-page.tsx")).AgentsSection,
  })),
  "agent-skills": lazy(async () => ({ default: (await import("../capabilities/capabilities-page.tsx")).ToolsSection })),
  workflows: lazy(() => import("../workflows/workflow-library-panel.tsx")),
  automations: lazy(() => import("../automations/automations-page.tsx")),
  "workspace-skills": lazy(() => import("../capabilities/workspace/workspace-capabilities-page.tsx")),
};

type TabPage = ComponentType<{ sessionId: string }> | LazyPage<{ sessionId: string }>;

export const TAB_PAGES: Record<TabType, TabPage> = {
  scratch: lazy(async () => ({ default: (await import("../files/scratch-pad/scratch-pad.tsx")).ScratchPadTabPage })),
  tutorial: ManualTabPage,
  agent: SessionPage,
  chat: lazy(async () => ({ default: (await import("../chat/chat-view.tsx")).ChatTabPage })),
  preview: lazy(() => import("../files/preview/preview-tab.tsx")),
};

export type RightPaneName = "browser" | "reader" | "scratch";

interface RightPane {
  /** The id is empty while the active tab is no conversation. */
  isOpen(get: Getter, sessionId: string): boolean;
  /** It fills its column, and closes itself. */
  Page: LazyPage<{ sessionId: string }>;
}

/** What may stand at the right of the active tab. Which of the open ones show is up to `frame/split-layout.tsx`. */
export const RIGHT_PANES: Record<RightPaneName, RightPane> = {
  browser: {
    isOpen: isBrowserOpen,
    Page: lazy(async () => ({ default: (await import("../browser/browser-panel.tsx")).BrowserPanel })),
  },
  reader: {
    isOpen: (get, sessionId) => get(previewPanelOpenAtom).get(sessionId) ?? false,
    Page: lazy(() => import("../files/preview/result-reader.tsx")),
  },
  scratch: {
    isOpen: (get) => get(scratchPadSplitOpenAtom),
    Page: lazy(async () => ({ default: (await import("../files/scratch-pad/scratch-pad.tsx")).ScratchPadSplitPane })),
  },
};
