// Another program may have changed the file that is read here: the person comes back from it, and the window gets the
// focus.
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
