import type { FileAccess } from "@velmora/shared/types/files.ts";
import {
  AtSign,
  BookOpen,
  ExternalLink,
  FolderInput,
  FolderSearch,
  type LucideIcon,
  Pencil,
  Save,
  Sparkles,
  SquareTerminal,
  Trash2,
  Unlink,
} from "lucide-react";
import { useRef } from "react";
import { isMacPlatform } from "../../rules/platform.ts";
import { openWithDefaultApp } from "../../state/open-file.ts";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from "../../ui/dropdown-menu.tsx";
import { showFailure } from "../../ui/failures.ts";
import { isFocusFree } from "../../ui/focus-return.ts";
import { useDefaultAppForFile } from "../default-app.tsx";
import type { PathListener } from "./entry-changes.tsx";
import type { FileTreeEntry } from "./tree-model.ts";

type EntryAction = (entry: FileTreeEntry) => void;

export interface FileTreeOptions {
  /** Only shown in the top rows. */
  filterEntry?(entry: FileTreeEntry): boolean;
  badges?(entry: FileTreeEntry): string[];
  readOnly?: boolean;
  onContinueEditing?: EntryAction;
  onSaveToWorkspace?: EntryAction;
  /** Removes a folder from the tree without deleting it on disk. */
  onRemoveReference?: EntryAction;
  onLeft?: PathListener;
}

interface RowMenuProps extends FileTreeOptions {
  entry: FileTreeEntry;
  access: FileAccess;
  /** The number of entries that are moved or deleted. */
  count: number;
  /** The position of the menu, relative to the top of the tree. */
  top: number;
  isMoving: boolean;
  onFilePreview(path: string): void;
  onAddToChat?: EntryAction;
  onMove(): void;
  onRename(): void;
  onDelete(): void;
  onClose(): void;
  onFocusBack(): void;
}

export function RowMenu(props: RowMenuProps) {
  const { entry, access, count, readOnly, onContinueEditing, onSaveToWorkspace, onRemoveReference } = props;
  const { path, isDirectory } = entry;
  const isAlone = count === 1;
  /**
   * An action that moves the focus. It runs after the menu has closed, because closing returns the focus to the row.
   */
  const leadsAway = useRef<EntryAction>(null);
  const item = (
    label: string,
    Icon: LucideIcon,
    action: EntryAction,
    more?: { danger?: boolean; disabled?: boolean },
  ) => (
    <DropdownMenuItem onSelect={() => action(entry)} {...more}>
      <Icon />
      {label}
    </DropdownMenuItem>
  );
  const away = (action: EntryAction | undefined) => () => {
    leadsAway.current = action ?? null;
  };
  const tell = (error: unknown) => showFailure("[FileBrowser] 打开文件夹失败:", error, "文件夹没能打开");
  const removal =
    onRemoveReference && path === entry.rootPath
      ? item(readOnly ? "移除链接" : "移除附件", Unlink, onRemoveReference)
      : !readOnly &&
        item(isAlone ? "删除文件或文件夹" : `删除选中 (${count})`, Trash2, away(props.onDelete), { danger: true });
  return (
    <DropdownMenu open onOpenChange={props.onClose}>
      <DropdownMenuTrigger asChild>
        <span className="absolute right-1" style={{ top: props.top }} />
      </DropdownMenuTrigger>
      <DropdownMenuContent
        align="end"
        sideOffset={2}
        aria-label={entry.name}
        onCloseAutoFocus={(event) => {
          event.preventDefault();
          if (isFocusFree()) props.onFocusBack();
          leadsAway.current?.(entry);
        }}
      >
        {!isDirectory && item("打开阅读", BookOpen, () => props.onFilePreview(path))}
        {item("引用到对话", AtSign, away(props.onAddToChat))}
        {onContinueEditing && !readOnly && item("让Velmora继续修改", Sparkles, away(onContinueEditing))}
        {isAlone && item("在文件夹中显示", FolderSearch, () => pageBridge.showInFolder(path, access).catch(tell))}
        {isAlone &&
          isDirectory &&
          isMacPlatform() &&
          item("在终端中打开此文件夹", SquareTerminal, () => pageBridge.openFolderInTerminal(path).catch(tell))}
        {isAlone && !isDirectory && <DefaultAppMenuItem filePath={path} label="用默认应用打开" access={access} />}
        {onSaveToWorkspace && !isDirectory && item("保存到项目", Save, onSaveToWorkspace)}
        {!readOnly &&
          item(isAlone ? "移动到..." : `移动选中 (${count})`, FolderInput, away(props.onMove), {
            disabled: props.isMoving,
          })}
        {!readOnly && isAlone && item("重命名", Pencil, away(props.onRename))}
        {removal && <DropdownMenuSeparator />}
        {removal}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

function DefaultAppMenuItem({ filePath, label, access }: { filePath: string; label: string; access: FileAccess }) {
  const app = useDefaultAppForFile(filePath, access);
  return (
    <DropdownMenuItem onSelect={() => openWithDefaultApp(filePath, access)}>
      {app ? <img src={app.iconDataUrl} alt="" className="size-4" /> : <ExternalLink />}
      {label}
    </DropdownMenuItem>
  );
}
