import { useAtomValue } from "jotai";
import { Suspense } from "react";
import { tabsAtom } from "../../state/tabs.ts";
import { PageSpinner } from "../../ui/page-spinner.tsx";
import { TabErrorBoundary } from "../../ui/tab-error-boundary.tsx";
import { TAB_PAGES } from "../views.ts";

/** The page of one tab. It is mounted again for each session. */
export function TabContent({ tabId }: { tabId: string }) {
  const tab = useAtomValue(tabsAtom).find((candidate) => candidate.id === tabId);
  if (!tab) return <div className="grid h-full place-items-center text-ink-soft">标签页不存在</div>;
  const Page = TAB_PAGES[tab.type];
  return (
    <TabErrorBoundary key={tab.id}>
      <Suspense fallback={<PageSpinner />}>
        <Page sessionId={tab.sessionId} />
      </Suspense>
    </TabErrorBoundary>
  );
}
