// The pages of the window. Each is loaded when it is first shown. To add a page, add an entry to these tables.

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

/** The pages that are shown instead of the conversations. */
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
  /** The id is empty if the active tab isn't a conversation. */
  isOpen(get: Getter, sessionId: string): boolean;
  /** The page has to fill its column and provide its own close button. */
  Page: LazyPage<{ sessionId: string }>;
}

/**
 * The panes that can be shown to the right of the active tab. `frame/split-layout.tsx` determines which of the open
 * ones are visible.
 */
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
