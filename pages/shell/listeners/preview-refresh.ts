// Notices that another program has changed the previewed file: the person comes back from it, and the window gets the focus.
import type { Store } from "jotai/vanilla";
import { hashText } from "../../rendering/tools/edit-diff.ts";
import { parentDirectory, uniqueNonEmptyStrings } from "../../rules/paths.ts";
import { bumpMapKey } from "../../state/collections.ts";
import { previewTargetAtom, sessionPreviewVersionAtom } from "../../state/files.ts";
import { currentAgentSessionIdAtom, sessionPathAtom } from "../../state/sessions.ts";

const MAX_KNOWN_FILES = 100;

export function installPreviewRefresh(store: Store): () => void {
  const hashes = new Map<string, string>();
  let checks = 0;

  /** A file is also looked at when it is opened. Otherwise the first focus would take the reader back to its top for nothing. */
  async function check(occasion: "focus" | "opening"): Promise<void> {
    const sessionId = store.get(currentAgentSessionIdAtom);
    if (!sessionId) return;
    const reload = () => store.set(sessionPreviewVersionAtom, (versions) => bumpMapKey(versions, sessionId));
    const target = store.get(previewTargetAtom).get(sessionId);
    if (!target?.previewOnly) return occasion === "focus" ? reload() : undefined;

    const { filePath, basePaths = [], dirPath, gitRoot } = target;
    const folder = store.get(sessionPathAtom).get(sessionId);
    const bases = uniqueNonEmptyStrings([...basePaths, dirPath, gitRoot, parentDirectory(filePath), folder]);
    const key = JSON.stringify([sessionId, filePath, bases]);
    const number = ++checks;
    const hash = await pageBridge.resolveAndReadFile(filePath, { sessionId, candidateBasePaths: bases }).then(
      (file) => file?.stamp ?? hashText(file?.content ?? ""),
      // What cannot be read counts as changed.
      () => undefined,
    );
    if (number !== checks) return;
    const known = hashes.get(key);
    if (known === undefined ? occasion === "focus" : known !== hash) reload();
    if (hash === undefined) hashes.delete(key);
    else hashes.set(key, hash);
    if (hashes.size > MAX_KNOWN_FILES) hashes.delete(hashes.keys().next().value!);
  }

  const refreshPreviewOnFocus = () => void check("focus");
  globalThis.addEventListener?.("focus", refreshPreviewOnFocus);
  const unsubscribe = store.sub(previewTargetAtom, () => void check("opening"));
  return () => {
    globalThis.removeEventListener?.("focus", refreshPreviewOnFocus);
    unsubscribe();
  };
}
