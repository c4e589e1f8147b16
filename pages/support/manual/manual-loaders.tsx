// The two places of the manual. Neither loads it before it is shown.
import { useAtomValue } from "jotai";
import { lazy, Suspense, useState } from "react";
import { PageSpinner } from "../../shell/tabs/page-spinner.tsx";
import { manualOverlayOpenAtom } from "../../state/manual.ts";
import { tabsRestoredAtom } from "../../state/tabs.ts";

const UserManualPage = lazy(async () => ({ default: (await import("./user-manual-page.tsx")).UserManualPage }));
const UserManualOverlay = lazy(() => import("./user-manual-overlay.tsx"));

/** Its tab is the active one at every start, until the work of the last time is back. */
export function ManualTabPage() {
  return useAtomValue(tabsRestoredAtom) ? <UserManualPage /> : <PageSpinner />;
}

export function ManualOverlayLoader() {
  const isOpen = useAtomValue(manualOverlayOpenAtom);
  const [wasOpened, setOpened] = useState(false);
  if (isOpen && !wasOpened) setOpened(true);
  return <Suspense>{wasOpened && <UserManualOverlay />}</Suspense>;
}
