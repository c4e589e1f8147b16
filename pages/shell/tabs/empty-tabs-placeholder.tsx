import { useAtomValue, useStore } from "jotai";
import type { Store } from "jotai/vanilla";
import { SquarePen } from "lucide-react";
import { useEffect, useState } from "react";
import { createSessionAtom } from "../../conversation/create-session.ts";
import { workspacesLoadedAtom } from "../../state/sessions.ts";
import { tabsRestoredAtom } from "../../state/tabs.ts";
import { Button } from "../../ui/button.tsx";
import { PageSpinner } from "../../ui/page-spinner.tsx";

/** Shown if no tab is open. Opens an unused session or creates one, so that the person can start typing. */
export function EmptyTabsPlaceholder() {
  const store = useStore();
  const areWorkspacesLoaded = useAtomValue(workspacesLoadedAtom);
  const areTabsRestored = useAtomValue(tabsRestoredAtom);
  const isReady = areWorkspacesLoaded && areTabsRestored;
  const [hasFailed, setFailed] = useState(false);
  useEffect(() => {
    if (!isReady || hasFailed) return;
    let isWanted = true;
    openEmptySession(store, () => isWanted).then((opened) => isWanted && setFailed(!opened));
    return () => {
      isWanted = false;
    };
  }, [isReady, hasFailed, store]);
  if (!hasFailed) return <PageSpinner />;
  return (
    <div className="grid h-full place-content-center justify-items-center gap-4 text-ink-soft">
      现在没有打开的工作
      <Button variant="outline" onClick={() => setFailed(false)}>
        <SquarePen />
        新工作
      </Button>
    </div>
  );
}

/**
 * Returns false if the core has refused to create a session. If the person has opened another page meanwhile, that stays
 * open.
 */
async function openEmptySession(store: Store, isWanted: () => boolean): Promise<boolean> {
  await null;
  return !isWanted() || (await store.set(createSessionAtom, { draft: true, isWanted })) !== undefined;
}
