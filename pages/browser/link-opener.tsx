// Opens web links from a conversation in the session's managed browser, one after another.
import { hasAcknowledgedBrowserRiskDisclaimer } from "@velmora/shared/config/browser-risk-notice.ts";
import type { BrowserState } from "@velmora/shared/types/managed-browser.ts";
import { oneAtATimeByKey } from "@velmora/shared/utils/one-at-a-time.ts";
import { useStore } from "jotai";
import { type ReactNode, useCallback } from "react";
import { LinkOpenerContext } from "../rendering/chips/link-menu.tsx";
import { setMapKey } from "../state/collections.ts";
import { applyBrowserChangeAtom, pendingBrowserLinkAtom, showBrowserAtom } from "./cells.ts";

type Store = ReturnType<typeof useStore>;

const inOrder = oneAtATimeByKey();

export function AgentLinkOpenerProvider({ sessionId, children }: { sessionId: string; children: ReactNode }) {
  const store = useStore();
  const opener = useCallback((url: string) => void openLink(store, sessionId, url), [store, sessionId]);
  return <LinkOpenerContext value={opener}>{children}</LinkOpenerContext>;
}

export async function openLink(store: Store, sessionId: string, url: string): Promise<void> {
  store.set(showBrowserAtom, sessionId);
  await inOrder(sessionId, () => openNow(store, sessionId, url)).catch((error) =>
    console.error("[Agent 回复链接] 在受管浏览器中打开失败:", error),
  );
}

async function openNow(store: Store, sessionId: string, url: string): Promise<void> {
  const [settings, state] = await Promise.all([pageBridge.getSettings(), pageBridge.getAgentBrowserState(sessionId)]);
  if (hasAcknowledgedBrowserRiskDisclaimer(settings)) {
    store.set(applyBrowserChangeAtom, await loadLink(sessionId, state, url));
    return;
  }
  store.set(applyBrowserChangeAtom, state ?? (await pageBridge.openAgentBrowser(sessionId)));
  store.set(pendingBrowserLinkAtom, (links) => setMapKey(links, sessionId, url));
}

/** Loads the link in the current tab if it is blank and the only one, otherwise in a new tab. */
export function loadLink(sessionId: string, state: BrowserState | null, url: string): Promise<BrowserState> {
  const input = { sessionId, url };
  return state && isBrowserBlank(state)
    ? pageBridge.navigateAgentBrowser(input)
    : pageBridge.createAgentBrowserTab(input);
}

function isBrowserBlank({ tabs: [tab, other], activeTabId, agentTabId, url }: BrowserState): boolean {
  const isPersons = tab?.tabId === activeTabId && tab.tabId !== agentTabId && !tab.openedByAgent;
  return isPersons && !other && (url === "" || url === "about:blank");
}
