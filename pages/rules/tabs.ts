// Which tabs there are after one was opened, closed, renamed, saved or restored. The scratch pad always comes first.
// After it comes either the manual, or one session with its file preview.
import type { PreviewTarget } from "../state/files.ts";
import type { PreviewTabState } from "../state/tabs.ts";
import { baseName } from "./paths.ts";
import { uiCopy } from "./ui-copy.ts";

export type TabType = "scratch" | "tutorial" | "chat" | "agent" | "preview";

export interface TabEntry {
  id: string;
  type: TabType;
  sessionId: string;
  title: string;
}

export interface TabList {
  tabs: TabEntry[];
  activeTabId: string | null;
}

export const SCRATCH_TAB_ID = "__scratch-pad__";
export const TUTORIAL_TAB_ID = "__tutorial__";
const PREVIEW_TAB_PREFIX = "__preview__:";

export function makeScratchTab(): TabEntry {
  return { id: SCRATCH_TAB_ID, type: "scratch", sessionId: SCRATCH_TAB_ID, title: "Scratch Pad" };
}

export function makeTutorialTab(): TabEntry {
  return { id: TUTORIAL_TAB_ID, type: "tutorial", sessionId: TUTORIAL_TAB_ID, title: "使用手册" };
}

export function previewTabId(sessionId: string): string {
  return PREVIEW_TAB_PREFIX + sessionId;
}

export function previewTabTitle(path: string): string {
  return `预览：${baseName(path)}`;
}

export function isPreviewTab(tab: TabEntry): boolean {
  return tab.type === "preview" || tab.id.startsWith(PREVIEW_TAB_PREFIX);
}

export function isConversationTab(tab: TabEntry): boolean {
  return tab.type === "chat" || tab.type === "agent";
}

export interface TabToOpen {
  type: TabType;
  sessionId: string;
  title: string;
}

/** How a session's preview was shown when the session was last open. */
export interface PreviewRestore {
  previewTabOpen: boolean;
  previewTitle: string;
  lastView: PreviewTabState["lastView"];
}

/** Opens the target. All other tabs except for the scratch pad are closed. */
export function openTab(tabs: TabEntry[], target: TabToOpen, restore?: PreviewRestore): TabList {
  const scratch = tabs.find((tab) => tab.id === SCRATCH_TAB_ID) ?? makeScratchTab();
  const { type, sessionId, title } = target;
  const sessionTab = (kind: TabType, fallbackTitle: string): TabEntry =>
    tabs.find((tab) => tab.type === kind && tab.sessionId === sessionId) ?? {
      id: sessionId,
      type: kind,
      sessionId,
      title: fallbackTitle,
    };
  const previewTab = (previewTitle: string): TabEntry => ({
    id: previewTabId(sessionId),
    type: "preview",
    sessionId,
    title: previewTitle,
  });
  const show = (active: TabEntry, ...others: TabEntry[]): TabList => ({
    tabs: [scratch, ...others],
    activeTabId: active.id,
  });

  if (type === "scratch") return show(scratch);
  if (type === "tutorial") {
    const tutorial = tabs.find((tab) => tab.id === TUTORIAL_TAB_ID) ?? makeTutorialTab();
    return show(tutorial, tutorial);
  }
  if (type === "preview") {
    const preview = previewTab(title);
    return show(preview, sessionTab("agent", uiCopy.untitledSession), preview);
  }
  const session = sessionTab(type, title);
  if (!restore?.previewTabOpen) return show(session, session);
  const preview = previewTab(restore.previewTitle);
  return show(restore.lastView === "preview" ? preview : session, session, preview);
}

/**
 * Closes a tab; with a session, its preview too. Then the next tab becomes active, or the last one if there is none.
 */
export function closeTab(tabs: TabEntry[], activeTabId: string | null, tabId: string): TabList {
  const index = tabs.findIndex((tab) => tab.id === tabId);
  const closed = tabs[index];
  if (!closed || tabId === SCRATCH_TAB_ID) return { tabs, activeTabId };
  const gone = [tabId, ...(isConversationTab(closed) ? [previewTabId(closed.sessionId)] : [])];
  const left = tabs.filter((tab) => !gone.includes(tab.id));
  if (activeTabId === null || !gone.includes(activeTabId)) return { tabs: left, activeTabId };
  return { tabs: left, activeTabId: (left[index] ?? left.at(-1))?.id ?? null };
}

export function renameSessionTabs(tabs: TabEntry[], sessionId: string, title: string): TabEntry[] {
  const isOld = (tab: TabEntry) => tab.sessionId === sessionId && !isPreviewTab(tab) && tab.title !== title;
  return tabs.some(isOld) ? tabs.map((tab) => (isOld(tab) ? { ...tab, title } : tab)) : tabs;
}

export function previewRestoreState(
  sessionId: string,
  states: Map<string, PreviewTabState>,
  targets: Map<string, PreviewTarget>,
): PreviewRestore | undefined {
  const state = states.get(sessionId);
  const target = targets.get(sessionId);
  if (!state?.previewTabOpen || !target) return undefined;
  return { previewTabOpen: true, previewTitle: previewTabTitle(target.filePath), lastView: state.lastView };
}

/**
 * The tabs to save for the next start, which are only sessions. If a preview is active, its session is saved as active.
 */
export function toPersistedTabState(tabs: TabEntry[], activeTabId: string | null): TabList {
  const sessions = tabs.filter((tab) => tab.id !== SCRATCH_TAB_ID && tab.id !== TUTORIAL_TAB_ID && !isPreviewTab(tab));
  const active = tabs.find((tab) => tab.id === activeTabId);
  if (!active || !isPreviewTab(active)) return { tabs: sessions, activeTabId };
  const session = sessions.find((tab) => tab.type === "agent" && tab.sessionId === active.sessionId) ?? sessions.at(-1);
  return { tabs: sessions, activeTabId: session?.id ?? null };
}

/** The scratch pad, and the last other tab that isn't a preview. */
export function compactTabsForRestore(tabs: TabEntry[]): TabEntry[] {
  const scratch = tabs.find((tab) => tab.id === SCRATCH_TAB_ID) ?? makeScratchTab();
  const last = tabs.findLast((tab) => tab.id !== SCRATCH_TAB_ID && !isPreviewTab(tab));
  return last ? [scratch, last] : [scratch];
}

/**
 * Older versions saved the tabs in panels. This returns the active tab of the focused panel, or else of the first one.
 */
export function getSplitLayoutActiveTabId(saved: unknown): string | null {
  const layout = (saved as { splitLayout?: { panels?: { activeTabId?: string }[]; focusedPanelIndex?: number } } | null)
    ?.splitLayout;
  if (!Array.isArray(layout?.panels) || layout.panels.length === 0) return null;
  return layout.panels[layout.focusedPanelIndex ?? 0]?.activeTabId ?? layout.panels[0]?.activeTabId ?? null;
}
