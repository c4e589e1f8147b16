// Keeps the cells with the core's data up to date. They are only written here, except for two changes of a workspace
// that are shown at once: its place in the list (`workspace-actions.ts`), and its repaired folder (`project-root.ts`).
import { useStore } from "jotai";
import type { Store } from "jotai/vanilla";
import { useEffect } from "react";
import { automationsAtom } from "../../state/automations.ts";
import { areConversationsLoadedAtom, takeConversationsAtom } from "../../state/chat.ts";
import { followAll } from "../../state/follow.ts";
import { followSessions } from "../../state/follow-sessions.ts";
import { followSettings } from "../../state/settings.ts";
import { followWorkspaces } from "./follow-workspaces.ts";

export function FollowCore() {
  const store = useStore();
  useEffect(() => followCore(store), [store]);
  return null;
}

function followCore(store: Store): () => void {
  const ends = [
    followSettings(store),
    followSessions(store),
    followWorkspaces(store),
    followAll(store, takeConversationsAtom, pageBridge.listConversations, pageBridge.onConversationsChanged, () =>
      store.set(areConversationsLoadedAtom, true),
    ),
    followAll(store, automationsAtom, pageBridge.listAutomations, pageBridge.onAutomationChanged),
  ];
  return () => {
    for (const end of ends) end();
  };
}
