// Keyboard shortcuts for the managed browser, while the focus is in its panel or in its picture.
import { type RefObject, useEffect, useEffectEvent, useState } from "react";
import { isMac, matchesCombo, parseKeyCombo } from "../window/key-combos.ts";
import { useShortcut } from "../window/shortcut-registry.ts";

export interface BrowserKeyActions {
  reload(): void;
  goBack(): void;
  goForward(): void;
}

const KEYS: Record<keyof BrowserKeyActions, { mac: string[]; others: string[] }> = {
  reload: { mac: ["Cmd+R"], others: ["F5", "Ctrl+R"] },
  goBack: { mac: ["Cmd+["], others: ["Alt+Left"] },
  goForward: { mac: ["Cmd+]"], others: ["Alt+Right"] },
};

export function useBrowserKeys(
  panel: RefObject<HTMLElement | null>,
  { closeTab, ...actions }: BrowserKeyActions & { closeTab(): void },
): void {
  const [hasFocus, setFocus] = useState(false);
  // While the focus is elsewhere, the same shortcut closes the session's tab.
  useShortcut("close-tab", closeTab, hasFocus, { exclusive: true });
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (!isInBrowser(panel.current)) return;
    for (const [name, { mac, others }] of Object.entries(KEYS)) {
      if (!(isMac() ? mac : others).some((combo) => matchesCombo(event, parseKeyCombo(combo)))) continue;
      event.preventDefault();
      event.stopPropagation();
      actions[name as keyof BrowserKeyActions]();
    }
  });
  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    const follow = () => setFocus(isInBrowser(panel.current));
    window.addEventListener("focusin", follow, { signal });
    // Waits until the new element has the focus. The focused element may also have been removed.
    window.addEventListener("focusout", () => queueMicrotask(follow), { signal });
    window.addEventListener("keydown", press, { capture: true, signal });
    follow();
    return () => listening.abort();
  }, [panel]);
}

function isInBrowser(panel: HTMLElement | null): boolean {
  const focused = document.activeElement as HTMLElement | null;
  return focused?.dataset.managedView !== undefined || Boolean(panel?.contains(focused));
}
