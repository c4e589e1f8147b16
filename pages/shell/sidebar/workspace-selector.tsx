import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { useAtom, useAtomValue, useSetAtom } from "jotai";
import { Folder, FolderPlus, GripVertical, PencilLine, Plus, Trash2 } from "lucide-react";
import { type DragEvent, type KeyboardEvent, type PointerEvent, useRef, useState } from "react";
import { type DropSide, dropSideAt, moveBeside } from "../../rules/drop-order.ts";
import { uiCopy } from "../../rules/ui-copy.ts";
import { describeWorkspaceDeletion, usersElsewhere } from "../../rules/workspace-deletion.ts";
import { automationsAtom } from "../../state/automations.ts";
import { workspaceListHeightAtom } from "../../state/layout.ts";
import { currentWorkspaceIdAtom, listedSessionsAtom, workspacesAtom } from "../../state/sessions.ts";
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from "../../ui/alert-dialog.tsx";
import { Button } from "../../ui/button.tsx";
import { classNames } from "../../ui/class-names.ts";
import { ProjectRootBadge } from "../../ui/project-root-badge.tsx";
import { TextField } from "../../ui/text-field.tsx";
import {
  createWorkspaceAtom,
  createWorkspaceFromFolderAtom,
  deleteWorkspaceAtom,
  renameWorkspaceAtom,
  reorderWorkspacesAtom,
  switchWorkspaceAtom,
} from "./workspace-actions.ts";

const LIST_HEIGHT = { smallest: 80, largest: 400 };

interface WorkspaceSelectorProps {
  /** Called after a workspace was created and its first session opened. */
  onCreated?: () => void;
}

/** The list for selecting, creating, renaming, sorting and deleting workspaces. */
export function WorkspaceSelector({ onCreated }: WorkspaceSelectorProps) {
  const workspaces = useAtomValue(workspacesAtom);
  const [isAdding, setAdding] = useState(false);
  const [editedId, setEditedId] = useState<string | null>(null);
  const [doomed, setDoomed] = useState<AgentWorkspace | null>(null);
  const createWorkspace = useSetAtom(createWorkspaceAtom);
  const createFromFolder = useSetAtom(createWorkspaceFromFolderAtom);
  const deleteWorkspace = useSetAtom(deleteWorkspaceAtom);
  const renameWorkspace = useSetAtom(renameWorkspaceAtom);
  const drag = useWorkspaceDrag(workspaces);
  const [height, setHeight] = useAtom(workspaceListHeightAtom);
  const list = useRef<HTMLUListElement>(null);

  const resizeList = (event: PointerEvent<HTMLElement>) => {
    const start = { height: list.current?.offsetHeight ?? height, y: event.clientY };
    const handle = event.currentTarget;
    handle.setPointerCapture(event.pointerId);
    handle.onpointermove = ({ clientY }) =>
      setHeight(Math.min(LIST_HEIGHT.largest, Math.max(LIST_HEIGHT.smallest, start.height + clientY - start.y)));
    handle.onlostpointercapture = () => {
      handle.onpointermove = null;
    };
  };

  return (
    <div>
      <div className="flex h-8 items-center gap-0.5 pr-0.5 pl-2">
        <span className="flex-1 text-ink-soft text-xs">{uiCopy.myWorkspaces}</span>
        <Button
          variant="ghost"
          size="icon-sm"
          title="从本地文件夹创建项目"
          aria-label="从本地文件夹创建项目"
          onClick={async () => (await createFromFolder()) && onCreated?.()}
        >
          <FolderPlus />
        </Button>
        <Button
          variant="ghost"
          size="icon-sm"
          title="新建空白项目"
          aria-label="新建空白项目"
          onClick={() => setAdding(true)}
        >
          <Plus />
        </Button>
      </div>
      <ul ref={list} className="overflow-y-auto" style={{ maxHeight: height }}>
        {workspaces.map((workspace) =>
          editedId === workspace.id ? (
            <li key={workspace.id} className="flex h-8 items-center gap-2 px-2">
              <Folder className="size-4 shrink-0 text-ink-soft" />
              <NameField
                label="项目名称"
                initial={workspace.name}
                onCommit={(name) => renameWorkspace(workspace.id, name)}
                onEnd={() => setEditedId(null)}
                commitsOnBlur
              />
            </li>
          ) : (
            <WorkspaceRow
              key={workspace.id}
              workspace={workspace}
              canDelete={workspace.slug !== "default" && workspaces.length > 1}
              isOtherRenamed={editedId !== null}
              onRename={() => setEditedId(workspace.id)}
              onDelete={() => setDoomed(workspace)}
              drag={drag}
            />
          ),
        )}
      </ul>
      {isAdding && (
        <div className="flex h-8 items-center gap-2 px-2">
          <Folder className="size-4 shrink-0 text-ink-soft" />
          <NameField
            label="新项目名称"
            placeholder="项目名称..."
            onCommit={async (name) => (await createWorkspace(name)) && onCreated?.()}
            onEnd={() => setAdding(false)}
          />
        </div>
      )}
      <div
        aria-hidden
        onPointerDown={resizeList}
        className="mx-auto mt-1 h-1.5 w-8 cursor-row-resize rounded-full bg-line hover:bg-ink-soft/40"
      />
      {doomed && (
        <AlertDialog open onOpenChange={() => setDoomed(null)}>
          <AlertDialogContent className="max-w-md">
            <AlertDialogHeader>
              <AlertDialogTitle>确认删除项目</AlertDialogTitle>
              <DeletionWarning workspace={doomed} />
            </AlertDialogHeader>
            <AlertDialogFooter>
              <AlertDialogCancel>{uiCopy.cancelWorkspaceDeletion}</AlertDialogCancel>
              <AlertDialogAction variant="destructive" onClick={() => deleteWorkspace(doomed.id)}>
                删除项目
              </AlertDialogAction>
            </AlertDialogFooter>
          </AlertDialogContent>
        </AlertDialog>
      )}
    </div>
  );
}

function DeletionWarning({ workspace }: { workspace: AgentWorkspace }) {
  const all = useAtomValue(listedSessionsAtom);
  const sessions = all.filter(({ workspaceId }) => workspaceId === workspace.id).length;
  const users = usersElsewhere(workspace, all).map(({ title }) => title);
  const tasks = useAtomValue(automationsAtom).filter(({ workspaceId }) => workspaceId === workspace.id).length;
  return (
    <AlertDialogDescription>{describeWorkspaceDeletion(workspace, sessions, tasks, users)}</AlertDialogDescription>
  );
}

interface WorkspaceRowProps {
  workspace: AgentWorkspace;
  canDelete: boolean;
  isOtherRenamed: boolean;
  onRename: () => void;
  onDelete: () => void;
  drag: ReturnType<typeof useWorkspaceDrag>;
}

function WorkspaceRow({ workspace, canDelete, isOtherRenamed, onRename, onDelete, drag }: WorkspaceRowProps) {
  const isCurrent = useAtomValue(currentWorkspaceIdAtom) === workspace.id;
  const selectWorkspace = useSetAtom(switchWorkspaceAtom);
  const { id, name } = workspace;
  const endsRenaming = useRef(false);
  const notePress = () => {
    endsRenaming.current = isOtherRenamed;
  };
  /** A click that has ended the renaming of another workspace doesn't select this one. */
  const choose = () => {
    if (!endsRenaming.current) selectWorkspace(id);
    endsRenaming.current = false;
  };
  const side = drag.target?.id === id ? drag.target.side : null;
  return (
    <li
      draggable
      {...drag.handlers(id)}
      className={classNames(
        "group/project relative flex h-8 items-center rounded-md hover:bg-hover/70",
        isCurrent && "bg-hover",
        drag.draggedId === id && "opacity-40",
        side && "before:absolute before:inset-x-1 before:h-0.5 before:rounded-full before:bg-accent",
        side === "before" && "before:-top-px",
        side === "after" && "before:-bottom-px",
      )}
    >
      <GripVertical aria-hidden className="size-3.5 shrink-0 text-ink-soft opacity-0 group-hover/project:opacity-60" />
      <button
        type="button"
        aria-current={isCurrent || undefined}
        title={name}
        onPointerDown={notePress}
        onClick={choose}
        className="flex h-full min-w-0 flex-1 items-center gap-2 rounded-md pr-1 text-left"
      >
        <Folder className="size-4 shrink-0 text-ink-soft" />
        <span className="truncate">{name}</span>
        <ProjectRootBadge {...workspace} />
      </button>
      <span className="absolute right-0.5 flex rounded-md bg-hover opacity-0 group-hover/project:opacity-100 has-[:focus-visible]:opacity-100">
        <Button
          variant="ghost"
          size="icon-sm"
          className="size-6"
          title="重命名"
          aria-label={`重命名：${name}`}
          onClick={onRename}
        >
          <PencilLine />
        </Button>
        {canDelete && (
          <Button
            variant="ghost"
            size="icon-sm"
            className="size-6"
            title="删除项目"
            aria-label={`删除项目：${name}`}
            onClick={onDelete}
          >
            <Trash2 />
          </Button>
        )}
      </span>
    </li>
  );
}

interface NameFieldProps {
  label: string;
  initial?: string;
  placeholder?: string;
  onCommit: (name: string) => Promise<unknown>;
  onEnd: () => void;
  commitsOnBlur?: boolean;
}

/**
 * Enter applies the name, except during text composition. Escape cancels. A name that the person hasn't changed isn't
 * applied, because the workspace may have been renamed elsewhere since.
 */
function NameField({ label, initial = "", placeholder, onCommit, onEnd, commitsOnBlur = false }: NameFieldProps) {
  const isOver = useRef(false);
  const [opened] = useState(initial);
  const finish = async (name: string | null) => {
    if (isOver.current) return;
    isOver.current = true;
    if (name !== null && name !== opened) await onCommit(name);
    onEnd();
  };
  const onKeyDown = (event: KeyboardEvent<HTMLInputElement>) => {
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Enter") void finish(event.currentTarget.value);
    if (event.key !== "Escape") return;
    // Prevents the popover around the list from closing.
    event.stopPropagation();
    event.preventDefault();
    void finish(null);
  };
  return (
    <TextField
      aria-label={label}
      className="h-7 px-2"
      autoFocus
      maxLength={50}
      defaultValue={initial}
      placeholder={placeholder}
      onFocus={(event) => event.target.select()}
      onKeyDown={onKeyDown}
      onBlur={(event) => finish(commitsOnBlur ? event.target.value : null)}
    />
  );
}

/** Lets the person sort the rows by dragging. A line shows the new position. */
function useWorkspaceDrag(workspaces: AgentWorkspace[]) {
  const [draggedId, setDraggedId] = useState<string | null>(null);
  const [target, setTarget] = useState<{ id: string; side: DropSide } | null>(null);
  const reorder = useSetAtom(reorderWorkspacesAtom);
  const end = () => {
    setDraggedId(null);
    setTarget(null);
  };
  const handlers = (id: string) => ({
    onDragStart: (event: DragEvent) => {
      event.dataTransfer.effectAllowed = "move";
      event.dataTransfer.setData("text/plain", id);
      setDraggedId(id);
    },
    onDragOver: (event: DragEvent<HTMLElement>) => {
      event.preventDefault();
      event.dataTransfer.dropEffect = "move";
      if (!draggedId || draggedId === id) return setTarget(null);
      const row = event.currentTarget.getBoundingClientRect();
      const side = dropSideAt((event.clientY - row.top) / row.height, target?.id === id ? target.side : null);
      if (target?.id !== id || target.side !== side) setTarget({ id, side });
    },
    onDragLeave: (event: DragEvent<HTMLElement>) => {
      if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setTarget(null);
    },
    onDrop: (event: DragEvent) => {
      event.preventDefault();
      const ids = workspaces.map((workspace) => workspace.id);
      const moved = draggedId && target?.id === id ? moveBeside(ids, draggedId, id, target.side) : ids;
      if (moved !== ids) reorder(moved);
      end();
    },
    onDragEnd: end,
  });
  return { draggedId, target, handlers };
}
