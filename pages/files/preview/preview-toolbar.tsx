import { useAtom } from "jotai";
import { Check, Code, Copy, Eye, ListTree, Pencil, RefreshCw, Save, WrapText, X } from "lucide-react";
import type { ReactNode } from "react";
import { useCopy } from "../../rendering/code/copy-text.ts";
import type { PreviewTarget } from "../../state/files.ts";
import { diffViewModeAtom, documentOutlineOpenAtom, previewCodeWrapAtom } from "../../state/layout.ts";
import { classNames } from "../../ui/class-names.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { shownPath } from "../preview-paths.ts";
import { readWholeText } from "./load-preview.ts";
import type { Shown } from "./preview-body.tsx";
import { MAX_PREVIEW_TEXT_CHARS } from "./preview-kind.ts";
import type { PreviewEditing } from "./use-preview-editing.ts";

interface PreviewToolbarProps {
  shown: Shown;
  onEdit(): void;
  onExit(): void;
  onRefresh(): void;
  /** Shown at the end of the toolbar. */
  children?: ReactNode;
}

export function PreviewToolbar({ shown, onEdit, onExit, onRefresh, children }: PreviewToolbarProps) {
  const { file, kind, entry, text, editing } = shown;
  const [wraps, setWraps] = useAtom(previewCodeWrapAtom);
  const [hasOutline, setOutline] = useAtom(documentOutlineOpenAtom);
  const isEditing = editing?.editing;
  const copied = entry?.isCut && !isEditing ? () => readWholeText(file, entry) : (entry?.officeText ?? text);
  const [isCopied, copy] = useCopy(copied, "[DiffTabContent] 复制失败:");
  const isInViewer =
    (kind === "code" || kind === "text") && text && !entry?.isCut && text.length <= MAX_PREVIEW_TEXT_CHARS;
  return (
    <div className="flex h-9 shrink-0 items-center gap-0.5 border-line border-b pr-2 pl-4">
      {/* The folder may have been moved since the path was written. */}
      <PathLine
        file={{ ...file, filePath: entry?.resolvedPath ?? file.filePath }}
        className="mr-auto select-text pr-2"
      />
      {kind === "changes" && <LayoutSwitch />}
      {editing && !isEditing && entry?.isEditable && (
        <IconButton label={kind === "markdown" ? "编辑 Markdown" : "编辑文本"} icon={Pencil} onClick={onEdit} />
      )}
      {isEditing && <EditingControls editing={editing} isMarkdown={kind === "markdown"} onExit={onExit} />}
      <IconButton label="复制文件内容" icon={isCopied ? Check : Copy} onClick={copy} />
      <IconButton label="刷新文件内容（检测外部编辑器的修改）" icon={RefreshCw} onClick={onRefresh} />
      {isInViewer && !isEditing && (
        <IconButton
          label={wraps ? "当前为自动换行，点击改为横向滚动" : "当前为横向滚动，点击改为自动换行"}
          icon={WrapText}
          className={classNames(wraps && "bg-hover text-accent")}
          onClick={() => setWraps(!wraps)}
        />
      )}
      {kind === "markdown" && !isEditing && (
        <IconButton
          label={hasOutline ? "隐藏目录" : "显示目录"}
          icon={ListTree}
          onClick={() => setOutline(!hasOutline)}
        />
      )}
      {children}
    </div>
  );
}

/** A long path is cut at the beginning, because the end is more important for recognizing the file. */
export function PathLine({ file, className }: { file: PreviewTarget; className?: string }) {
  return (
    <p
      title={file.filePath}
      className={classNames("min-w-0 truncate text-left text-ink-soft text-xs [direction:rtl]", className)}
    >
      <bdi>{shownPath(file)}</bdi>
    </p>
  );
}

const LAYOUTS = { split: "分栏", unified: "统一" };

function LayoutSwitch() {
  const [mode, setMode] = useAtom(diffViewModeAtom);
  return (
    <button
      type="button"
      onClick={() => setMode(mode === "split" ? "unified" : "split")}
      className="mr-1 flex shrink-0 rounded-md bg-hover p-0.5 text-ink-soft text-xs"
    >
      {Object.entries(LAYOUTS).map(([layout, label]) => (
        <span
          key={layout}
          aria-current={layout === mode}
          className="rounded px-2 py-0.5 aria-[current=true]:bg-raised aria-[current=true]:text-ink"
        >
          {label}
        </span>
      ))}
    </button>
  );
}

const SAVE_BUTTONS = {
  idle: { label: "立即保存", icon: Save },
  saving: { label: "立即保存", icon: Save },
  saved: { label: "已保存", icon: Check, className: "text-done hover:text-done" },
  error: { label: "自动保存失败，点击重试", icon: Save, className: "bg-danger/10 text-danger hover:text-danger" },
};

function EditingControls(props: { editing: PreviewEditing; isMarkdown: boolean; onExit(): void }) {
  const { editor, sourceMode, saving, saveStatus, saveNow } = props.editing;
  return (
    <>
      {saveStatus !== "error" && <span className="shrink-0 px-1 text-ink-soft text-xs">自动保存</span>}
      {props.isMarkdown && (
        <IconButton
          label={sourceMode ? "切换到富文本编辑" : "切换到源码编辑"}
          icon={sourceMode ? Eye : Code}
          disabled={saving}
          onClick={({ currentTarget }) => {
            // The formatted text only takes the focus if it is free.
            currentTarget.blur();
            editor.toggleSourceMode();
          }}
        />
      )}
      <IconButton label="退出编辑" icon={X} disabled={saving} onClick={props.onExit} />
      <IconButton {...SAVE_BUTTONS[saveStatus]} disabled={saving} onClick={saveNow} />
    </>
  );
}
