// Connects a preview to the editor of its file.
import { useStore } from "jotai";
import { useEffect, useMemo, useState, useSyncExternalStore } from "react";
import { toast } from "sonner";
import { baseName } from "../../rules/paths.ts";
import { resolvePreviewCacheKey } from "../preview-paths.ts";
import { type DraftEditor, type EditorView, openDraftEditor } from "./draft-editor.ts";
import { type PreviewedFile, toTextEntry } from "./load-preview.ts";
import { getPreviewKind } from "./preview-kind.ts";
import { type PreviewContent, refreshPreviews } from "./use-preview-content.ts";

export const SAVE_FAILURE = "保存失败：文件不在了、不能写入，或磁盘已满";

export interface PreviewEditing extends EditorView {
  editor: DraftEditor;
  saveNow(): void;
  isAlertOpen: boolean;
  closeAlert(): void;
}

const listenToNothing = () => () => {};

/** Returns undefined if the file is read-only or of a type that can't be edited. */
export function usePreviewEditing(file: PreviewedFile, { entry, isStale }: PreviewContent): PreviewEditing | undefined {
  const store = useStore();
  const editor = useMemo(() => {
    if (!file.previewOnly || file.readOnly || !["markdown", "text"].includes(getPreviewKind(file.filePath))) return;
    return openDraftEditor(file.sessionId, resolvePreviewCacheKey(file), {
      onFileChanged: (text) => refreshPreviews(store, file, text && toTextEntry(text)),
      onUnseenFailure: () => toast.error(SAVE_FAILURE, { id: file.filePath, description: baseName(file.filePath) }),
    });
  }, [store, file]);
  const view = useSyncExternalStore(editor?.subscribe ?? listenToNothing, () => editor?.getView());
  const [isAlertOpen, setAlertOpen] = useState(false);

  useEffect(() => {
    if (isStale || !entry?.resolvedPath) return;
    const { resolvedPath, stamp = "", newContent: content, isCut } = entry;
    if (entry.isEditable) void editor?.adoptLoadedContent({ resolvedPath, stamp, content, isCut });
    // Another program has changed the file so that it can't be edited without damaging it.
    else if (editor?.state.editing && !editor.hasChanges) editor.exitEdit();
  }, [editor, entry, isStale]);

  if (!editor || !view) return undefined;
  return {
    ...view,
    editor,
    saveNow: () => void editor.saveNow().then((outcome) => outcome === "failed" && setAlertOpen(true)),
    isAlertOpen,
    closeAlert: () => setAlertOpen(false),
  };
}
