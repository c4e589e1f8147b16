// The manual in a tab and as an overlay. Both only load the manual when it is shown.
import { useAtomValue } from "jotai";
import { lazy, Suspense, useState } from "react";
import { manualOverlayOpenAtom } from "../../state/manual.ts";
import { tabsRestoredAtom } from "../../state/tabs.ts";
import { PageSpinner } from "../../ui/page-spinner.tsx";

const UserManualPage = lazy(async () => ({ default: (await import("./user-manual-page.tsx")).UserManualPage }));
const UserManualOverlay = lazy(() => import("./user-manual-overlay.tsx"));

/**
 * When the program starts, the manual's tab is active until the tabs are restored. The manual isn't loaded before that.
 */
export function ManualTabPage() {
  return useAtomValue(tabsRestoredAtom) ? <UserManualPage /> : <PageSpinner />;
}

export function ManualOverlayLoader() {
  const isOpen = useAtomValue(manualOverlayOpenAtom);
  const [wasOpened, setOpened] = useState(false);
  if (isOpen && !wasOpened) setOpened(true);
  return <Suspense>{wasOpened && <UserManualOverlay />}</Suspense>;
}
