import type { Store } from "jotai/vanilla";
import { bumpMapKey } from "./collections.ts";
import { sessionPreviewVersionAtom } from "./files.ts";

/**
 * Checks the previews of a session after files have changed, whoever changed them. Also when the window gets the focus,
 * because not all folders are watched.
 */
export function keepPreviewsUpToDate(store: Store, getSessionId: () => string | null): () => void {
  const look = () => {
    const sessionId = getSessionId();
    if (sessionId) store.set(sessionPreviewVersionAtom, (versions) => bumpMapKey(versions, sessionId));
  };
  const stop = pageBridge.onWorkspaceFilesChanged(look);
  globalThis.addEventListener?.("focus", look);
  return () => {
    stop();
    globalThis.removeEventListener?.("focus", look);
  };
}
