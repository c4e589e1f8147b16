// When the person renames or moves an open file, its preview and its editor continue with the new path.
import type { Store } from "jotai/vanilla";
import { isSameOrInside } from "../rules/paths.ts";
import { setMapKey } from "../state/collections.ts";
import { type PreviewTarget, previewTargetAtom } from "../state/files.ts";
import { sessionPathAtom } from "../state/sessions.ts";
import { dropEditor, getEditor, storeEditor } from "./preview-editors.ts";
import { resolvePreviewCacheKey, resolvePreviewFilePath } from "./preview-paths.ts";

/** The path may also be that of a folder. Save unsaved text before calling this. */
export function followMovedFile(store: Store, left: string, newPath: string): void {
  if (left === newPath) return;
  for (const [sessionId, target] of store.get(previewTargetAtom)) {
    const folder = store.get(sessionPathAtom).get(sessionId) ?? "";
    const path = resolvePreviewFilePath(target, folder);
    if (!isSameOrInside(left, path)) continue;
    const moved = { ...target, filePath: newPath + path.slice(left.length) };
    moveEditor(sessionId, { ...target, dirPath: target.dirPath || folder }, moved);
    store.set(previewTargetAtom, (targets) => setMapKey(targets, sessionId, moved));
  }
}

function moveEditor(sessionId: string, from: PreviewTarget, to: PreviewTarget): void {
  const editor = getEditor(sessionId, resolvePreviewCacheKey(from));
  if (!editor?.state.editing) return;
  const key = resolvePreviewCacheKey(to);
  editor.moveTo(to.filePath, key);
  storeEditor(sessionId, key, editor);
  dropEditor(sessionId, resolvePreviewCacheKey(from));
}
