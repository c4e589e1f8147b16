// The files of the workspace next to a session. Shown as a narrow bar with buttons, or as a panel with file trees,
// which covers the session if there isn't enough space.
import { useAtom } from "jotai";
import { FilePlus, FolderSymlink, PanelRightOpen, Plus, Search } from "lucide-react";
import { type DragEvent, lazy, Suspense, useEffect, useState } from "react";
import {
  type SessionAttachments,
  useSessionAttachments,
} from "../../conversation/composer/attachments/use-session-attachments.ts";
import { useSessionFolders } from "../../conversation/folders.ts";
import { FILE_DRAG_TYPE } from "../../rules/file-drag.ts";
import { RAIL_CLOSED } from "../../rules/frame-layout.ts";
import { directoryRailStateAtom, RAIL_WIDTHS } from "../../state/layout.ts";
import { Button } from "../../ui/button.tsx";
import { classNames } from "../../ui/class-names.ts";
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from "../../ui/dropdown-menu.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { usePointerDragResize } from "../../ui/pointer-drag.ts";
import { railOverlayAtom } from "./rail-opening.ts";
import { runRailStep } from "./rail-step.ts";

const RailPanel = lazy(() => import("./rail-panel.tsx"));

interface DirectoryRailProps {
  sessionId: string | undefined;
  collapsed: boolean;
  narrow: boolean;
}

export function DirectoryRail({ sessionId, collapsed, narrow }: DirectoryRailProps) {
  useSessionFolders(sessionId ?? "");
  const model = useSessionAttachments(sessionId);
  const [{ expanded, width }, setRail] = useAtom(directoryRailStateAtom);
  const [wantsOverlay, setOverlay] = useAtom(railOverlayAtom);
  const [wantsSearch, setWantsSearch] = useState(false);
  const [isDragging, setIsDragging] = useState(false);
  const overlay = wantsOverlay && expanded && narrow;
  const isStrip = collapsed && !overlay;
  if (isStrip && wantsSearch) setWantsSearch(false);
  // Closes the panel when it stops covering the session, so that it doesn't open again when the window becomes narrow.
  useEffect(() => (overlay ? () => setOverlay(false) : undefined), [overlay, setOverlay]);

  const expand = (withSearch: boolean) => {
    setRail({ expanded: true });
    setOverlay(narrow);
    setWantsSearch(withSearch);
  };
  const takesDrag = (event: DragEvent) => {
    const { types } = event.dataTransfer;
    if (!types.includes("Files") || types.includes(FILE_DRAG_TYPE)) return false;
    event.preventDefault();
    event.stopPropagation();
    return true;
  };
  const addMenu = <AddMenu model={model} isSmall={isStrip} disabled={!model.workspace && !sessionId} />;
  return (
    <aside
      aria-label="项目目录栏"
      style={{ width: isStrip ? RAIL_CLOSED : width }}
      onDragOver={(event) => setIsDragging(takesDrag(event))}
      onDragLeave={({ currentTarget, relatedTarget }) =>
        currentTarget.contains(relatedTarget as Node) || setIsDragging(false)
      }
      onDrop={(event) => {
        setIsDragging(false);
        if (takesDrag(event)) void runRailStep(() => model.drop(event.dataTransfer, scopeOf(model)));
      }}
      className={classNames(
        "flex h-full shrink-0 flex-col",
        isStrip
          ? "personal-directory-rail items-center gap-1 pt-2"
          : "rounded-tl-lg border-line border-t border-l bg-side",
        overlay ? "personal-directory-overlay absolute top-0 right-0 z-30 max-w-full shadow-dialog" : "relative",
      )}
    >
      {isStrip ? (
        <>
          <IconButton label="展开项目目录" icon={PanelRightOpen} onClick={() => expand(false)} />
          <IconButton label="在项目里找文件" icon={Search} onClick={() => expand(true)} />
          {addMenu}
        </>
      ) : (
        <>
          <Grip width={width} onChange={(next) => setRail({ width: next })} />
          <Suspense fallback={<div className="grow" />}>
            <RailPanel
              sessionId={sessionId}
              model={model}
              focusSearch={wantsSearch}
              onCollapse={() => setRail({ expanded: false })}
            />
          </Suspense>
          <footer className="flex h-corner shrink-0 items-center border-line border-t px-2 pb-4">{addMenu}</footer>
        </>
      )}
      {isDragging && <DropHint hasWorkspace={model.workspace !== undefined} />}
    </aside>
  );
}

const scopeOf = ({ workspace }: SessionAttachments) => (workspace ? "project" : "session");

function AddMenu({ model, isSmall, disabled }: { model: SessionAttachments; isSmall: boolean; disabled: boolean }) {
  const addFiles = async () => model.upload(await pageBridge.openFileDialog(), scopeOf(model));
  const linkFolder = async () => {
    const folder = await pageBridge.openFolderDialog();
    if (folder) await model.attach(folder.path, "folder", scopeOf(model));
  };
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          size={isSmall ? "icon-sm" : "sm"}
          aria-label="添加项目文件"
          title="添加项目文件"
          disabled={disabled}
        >
          <Plus />
          {!isSmall && "添加"}
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent side={isSmall ? "left" : "top"} align="start">
        <DropdownMenuItem onSelect={() => runRailStep(addFiles)}>
          <FilePlus />
          添加文件
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={() => runRailStep(linkFolder)}>
          <FolderSymlink />
          链接文件夹
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

function Grip({ width, onChange }: { width: number; onChange(width: number): void }) {
  const startDrag = usePointerDragResize();
  return (
    // biome-ignore lint/a11y/useSemanticElements: an `hr` can't be dragged
    <div
      role="separator"
      tabIndex={0}
      aria-label="调整目录宽度"
      aria-orientation="vertical"
      aria-valuemin={RAIL_WIDTHS.smallest}
      aria-valuemax={RAIL_WIDTHS.largest}
      aria-valuenow={width}
      onPointerDown={(event) => startDrag(event, (distance) => onChange(width - distance))}
      onKeyDown={({ key }) => onChange(width + ({ ArrowLeft: 16, ArrowRight: -16 }[key] ?? 0))}
      className="absolute inset-y-0 -left-px z-5 w-1.5 cursor-col-resize touch-none border-accent outline-none hover:border-l-2 focus-visible:border-l-2"
    />
  );
}

function DropHint({ hasWorkspace }: { hasWorkspace: boolean }) {
  return (
    <div
      role="status"
      aria-label={hasWorkspace ? "放入项目文件" : "添加当前工作附件"}
      className="pointer-events-none absolute inset-y-2 right-2 z-30 flex w-[calc(100%-1rem)] min-w-56 flex-col items-center justify-center gap-1 rounded-lg border-2 border-accent border-dashed bg-raised/95"
    >
      <b className="font-medium text-accent">{hasWorkspace ? "松开放入项目" : "松开添加附件"}</b>
      <span className="text-ink-soft text-xs">
        {hasWorkspace ? "复制到项目文件夹，原文件保留" : "用于当前工作，原文件保留"}
      </span>
    </div>
  );
}
