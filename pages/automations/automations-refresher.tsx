// Keeps the tasks, and the works that their runs make, as the core has them.
import { useStore } from "jotai";
import type { Store } from "jotai/vanilla";
import { useEffect } from "react";
import { automationsAtom } from "../state/automations.ts";
import { reloadSessions } from "../state/reload-sessions.ts";

export function AutomationsRefresher() {
  const store = useStore();
  useEffect(() => {
    const refresh = () => reloadAutomations(store).catch((error) => console.error("[定时任务] 加载列表失败:", error));
    void refresh();
    // The works at start are loaded with the rest of the window.
    return pageBridge.onAutomationChanged(() => {
      void refresh();
      reloadSessions(store).catch((error) => console.error("[定时任务] 刷新工作列表失败:", error));
    });
  }, [store]);
  return null;
}

export async function reloadAutomations(store: Store): Promise<void> {
  store.set(automationsAtom, await pageBridge.listAutomations());
}
