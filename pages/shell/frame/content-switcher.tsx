import { useAtomValue, useSetAtom } from "jotai";
import { Suspense, useDeferredValue, useEffect } from "react";
import { useBrowserStateIntake } from "../../browser/state-intake.ts";
import { isAutomationEditorOpenAtom } from "../../state/automations.ts";
import { setMapKey } from "../../state/collections.ts";
import { mainViewAtom } from "../../state/navigation.ts";
import { activeTabAtom, activeTabIdAtom, sessionPreviewTabStateAtom, tabsAtom } from "../../state/tabs.ts";
import { PageSpinner } from "../../ui/page-spinner.tsx";
import { TabErrorBoundary } from "../../ui/tab-error-boundary.tsx";
import { EmptyTabsPlaceholder } from "../tabs/empty-tabs-placeholder.tsx";
import { TabContent } from "../tabs/tab-content.tsx";
import { MAIN_VIEW_PAGES } from "../views.ts";
import { SplitLayout } from "./split-layout.tsx";

/** Shows the selected page, or the tabs of the open session. */
export function ContentSwitcher() {
  const chosenView = useAtomValue(mainViewAtom);
  // The editor of a scheduled task covers the conversation.
  const view = useAtomValue(isAutomationEditorOpenAtom) && chosenView === "conversations" ? "automations" : chosenView;
  const tab = useShownTab();
  const sessionId = tab?.type === "agent" ? tab.sessionId : "";
  useBrowserStateIntake(sessionId);
  useActiveTab();
  useRememberTabView();
  const Page = view !== "conversations" && MAIN_VIEW_PAGES[view];
  if (Page) {
    return (
      <TabErrorBoundary key={view}>
        <Suspense fallback={<PageSpinner />}>
          <Page />
        </Suspense>
      </TabErrorBoundary>
    );
  }
  return (
    <SplitLayout sessionId={sessionId}>{tab ? <TabContent tabId={tab.id} /> : <EmptyTabsPlaceholder />}</SplitLayout>
  );
}

/**
 * Returns the tab to show. Conversations are shown immediately. Other pages are rendered with low priority, and until
 * then the previous tab is shown, if it still exists.
 */
function useShownTab() {
  const active = useAtomValue(activeTabAtom);
  const lateId = useDeferredValue(active?.id);
  const late = useAtomValue(tabsAtom).find((tab) => tab.id === lateId);
  return !active || active.type === "agent" ? active : (late ?? active);
}

/** Makes sure that one tab is active if there are any. */
function useActiveTab(): void {
  const firstId = useAtomValue(tabsAtom)[0]?.id ?? null;
  const setActiveId = useSetAtom(activeTabIdAtom);
  useEffect(() => setActiveId((id) => id ?? firstId), [firstId, setActiveId]);
}

/** Stores for each session whether its preview tab is open, and which of its two tabs was shown last. */
function useRememberTabView(): void {
  const tab = useAtomValue(activeTabAtom);
  const setStates = useSetAtom(sessionPreviewTabStateAtom);
  const type = tab?.type;
  const sessionId = tab?.sessionId;
  useEffect(() => {
    if (!sessionId || (type !== "agent" && type !== "preview")) return;
    const lastView = type === "preview" ? "preview" : "session";
    setStates((states) => {
      const known = states.get(sessionId);
      const previewTabOpen = type === "preview" || (known?.previewTabOpen ?? false);
      if (known?.lastView === lastView && known.previewTabOpen === previewTabOpen) return states;
      return setMapKey(states, sessionId, { previewTabOpen, lastView });
    });
  }, [type, sessionId, setStates]);
}
