// Refreshes previews when the window gets the focus, because the person may have changed the file in another program.
import type { Store } from "jotai/vanilla";
import { bumpMapKey } from "../../state/collections.ts";
import { sessionPreviewVersionAtom } from "../../state/files.ts";
import { currentAgentSessionIdAtom } from "../../state/sessions.ts";

export function installPreviewRefresh(store: Store): () => void {
  const refreshPreviewOnFocus = () => {
    const sessionId = store.get(currentAgentSessionIdAtom);
    if (sessionId) store.set(sessionPreviewVersionAtom, (versions) => bumpMapKey(versions, sessionId));
  };
  globalThis.addEventListener?.("focus", refreshPreviewOnFocus);
  return () => globalThis.removeEventListener?.("focus", refreshPreviewOnFocus);
}
