// Joins a preview to the editor of its file.
import { useStore } from "jotai";
import { useEffect, useMemo, useState, useSyncExternalStore } from "react";
import { toast } from "sonner";
import { fileBaseName } from "../../rules/tabs.ts";
import { resolvePreviewCacheKey } from "../preview-paths.ts";
import { DraftEditor, type EditorView } from "./draft-editor.ts";
import { type PreviewedFile, toTextEntry } from "./load-preview.ts";
import { getPreviewKind } from "./preview-kind.ts";
import { type PreviewContent, refreshPreviews } from "./use-preview-content.ts";

export const SAVE_FAILURE = "保存失败：没有写入权限或文件不存在";

export interface PreviewEditing extends EditorView {
  editor: DraftEditor;
  saveNow(): void;
  isAlertOpen: boolean;
  closeAlert(): void;
}

const listenToNothing = () => () => {};

/** Nothing where the file may not be edited, or is of no kind that can be. */
export function usePreviewEditing(file: PreviewedFile, { entry, isStale }: PreviewContent): PreviewEditing | undefined {
  const store = useStore();
  const editor = useMemo(() => {
    if (!file.previewOnly || file.readOnly || !["markdown", "text"].includes(getPreviewKind(file.filePath))) return;
    return new DraftEditor({
      sessionId: file.sessionId,
      cacheKey: resolvePreviewCacheKey(file),
      onFileChanged: (text) => refreshPreviews(store, file, text && toTextEntry(text)),
      onUnseenFailure: () => toast.error(SAVE_FAILURE, { id: file.filePath, description: fileBaseName(file.filePath) }),
      onConflict: ({ keepMine, takeTheirs }, isGone) => {
        const [event, mine, theirs] = isGone
          ? ["被移走或删除了", "存回原处", "不再保存"]
          : ["被其他程序改过", "保存我的", "用文件里的"];
        toast.warning(`“${fileBaseName(file.filePath)}”${event}，你的修改还没有保存`, {
          id: file.filePath,
          duration: Number.POSITIVE_INFINITY,
          action: { label: mine, onClick: keepMine },
          cancel: { label: theirs, onClick: takeTheirs },
        });
      },
    });
  }, [store, file]);
  const view = useSyncExternalStore(editor?.subscribe ?? listenToNothing, () => editor?.getView());
  const [isAlertOpen, setAlertOpen] = useState(false);

  useEffect(() => {
    if (isStale || !entry?.resolvedPath) return;
    if (entry.isEditable) editor?.adoptLoadedContent({ resolvedPath: entry.resolvedPath, content: entry.newContent });
    // Another program has made it a file that an edit would harm.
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
