// The files and folders that are attached to a session and, below them, those in the session's own folder.
import { ChevronRight } from "lucide-react";
import { FileBrowser } from "../../../files/tree/file-browser.tsx";
import type { FileTreeEntry, FileTreeRoot } from "../../../files/tree/tree-model.ts";
import { isSamePath } from "../../../files/tree/tree-paths.ts";
import { insertFileMention } from "../../../rules/file-drag.ts";
import { isSameOrInside } from "../../../rules/paths.ts";
import { FOCUS_INPUT_EVENT } from "../../../state/composer-focus.ts";
import { useOpenFilePreview } from "../../../state/open-file.ts";
import { runAttachmentStep } from "./attachment-step.ts";
import type { AttachedPath } from "./session-attachments.ts";
import type { SessionAttachments } from "./use-session-attachments.ts";

interface AttachmentTreesProps {
  sessionId: string;
  model: SessionAttachments;
  paths: AttachedPath[];
  showsSaved: boolean;
  onShowsSavedChange(showsSaved: boolean): void;
  /** Called when an action shows something outside of this list. */
  onLeave(): void;
}

export default function AttachmentTrees({
  sessionId,
  model,
  paths,
  showsSaved,
  onShowsSavedChange,
  onLeave,
}: AttachmentTreesProps) {
  const { workspace, root, sessionPath, basePaths } = model;
  const openFilePreview = useOpenFilePreview();
  const mention = ({ path, name, isDirectory }: FileTreeEntry) => {
    onLeave();
    insertFileMention([{ path, name, isDirectory, scope: "session" }]);
  };
  /**
   * If an attached file was renamed, moved or deleted, its attachment is changed too, because the old path no longer
   * exists.
   */
  const follow = (left: string, newPath?: string) =>
    runAttachmentStep(async () => {
      if (left === newPath) return;
      for (const { path, kind } of paths.filter(({ path }) => isSameOrInside(left, path))) {
        if (newPath) await model.attach(newPath + path.slice(left.length), kind, "session");
        await model.detach(path, kind, "session");
      }
    });
  const tree = (label: string, roots: FileTreeRoot[]) => (
    <FileBrowser
      label={label}
      roots={roots}
      access={{ sessionId }}
      onAddToChat={mention}
      onFilePreview={(filePath) => {
        onLeave();
        openFilePreview(sessionId, { filePath, previewOnly: true, basePaths });
      }}
      personalTree={{
        filterEntry: ({ path }) => !isSamePath(path, `${sessionPath}/.context`),
        onRemoveReference: ({ path, isDirectory }) =>
          runAttachmentStep(() => model.detach(path, isDirectory ? "folder" : "file", "session")),
        onSaveToWorkspace: workspace && (({ path }) => runAttachmentStep(() => model.saveToWorkspace(path))),
        onLeft: follow,
        onContinueEditing(entry) {
          mention(entry);
          window.dispatchEvent(new CustomEvent(FOCUS_INPUT_EVENT));
        },
      }}
    />
  );
  const attached = paths.map(
    ({ path, kind, name }): FileTreeRoot => ({
      path,
      name,
      scope: "session",
      showSelf: true,
      isDirectory: kind === "folder",
    }),
  );
  return (
    <div
      data-scroll-area
      className="-mx-2 my-2 max-h-80 min-h-0 overflow-y-auto [--tree-ground:var(--color-raised)] has-data-renaming:pb-10"
    >
      {attached.length > 0 ? (
        tree("当前工作附件", attached)
      ) : (
        <p className="px-2 py-3 text-ink-soft text-sm">
          添加文件供当前工作使用；需要共用时，可在文件菜单中保存到项目。
        </p>
      )}
      {sessionPath && !isSamePath(sessionPath, root) && (
        <>
          <button
            type="button"
            aria-expanded={showsSaved}
            onClick={() => onShowsSavedChange(!showsSaved)}
            className="group/saved mx-1 flex h-8 items-center gap-1 rounded-md px-1 text-ink-soft text-xs hover:text-ink"
          >
            <ChevronRight aria-hidden className="size-3.5 transition-transform group-aria-expanded/saved:rotate-90" />
            查看已保存的文件
          </button>
          {showsSaved && tree("已保存的文件", [{ path: sessionPath, scope: "session" }])}
        </>
      )}
    </div>
  );
}
