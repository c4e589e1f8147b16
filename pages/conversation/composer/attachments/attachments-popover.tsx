// Manages a session's attached files and folders. They stay where they are on the disk, and can be used in all messages
// of the session.
import { useAtomValue } from "jotai";
import { FilePlus, FolderPlus, Paperclip, X } from "lucide-react";
import { lazy, Suspense, useRef, useState } from "react";
import { Button } from "../../../ui/button.tsx";
import { Popover, PopoverClose, PopoverContent, PopoverTrigger } from "../../../ui/popover.tsx";
import { runAttachmentStep } from "./attachment-step.ts";
import { attachedPathsAtomFamily } from "./session-attachments.ts";
import { useSessionAttachments } from "./use-session-attachments.ts";

const AttachmentTrees = lazy(() => import("./attachment-trees.tsx"));

interface AttachmentsPopoverProps {
  sessionId: string;
  isOpen: boolean;
  onOpenChange(isOpen: boolean): void;
}

export function AttachmentsPopover({ sessionId, isOpen, onOpenChange }: AttachmentsPopoverProps) {
  const paths = useAtomValue(attachedPathsAtomFamily(sessionId));
  const model = useSessionAttachments(sessionId);
  const [showsSaved, setShowsSaved] = useState(false);
  const hasLeft = useRef(false);

  const addFiles = () => runAttachmentStep(async () => model.upload(await pageBridge.openFileDialog(), "session"));
  const addFolder = () =>
    runAttachmentStep(async () => {
      const folder = await pageBridge.openFolderDialog();
      if (folder) await model.attach(folder.path, "folder", "session");
    });
  return (
    <Popover open={isOpen} onOpenChange={onOpenChange}>
      <PopoverTrigger asChild>
        <Button
          variant="ghost"
          size="sm"
          aria-label="管理附件"
          className="personal-attachments-trigger gap-1.5 px-2 font-normal"
        >
          <Paperclip />
          {paths.length > 0 ? `附件 ${paths.length}` : "附件"}
        </Button>
      </PopoverTrigger>
      <PopoverContent
        side="top"
        align="start"
        aria-label="附件管理"
        className="flex w-88 flex-col p-3"
        onEscapeKeyDown={(event) => (event.target as HTMLElement).matches("[data-renaming]") && event.preventDefault()}
        onCloseAutoFocus={(event) => {
          // If an action has moved the focus, it must not return to the button.
          if (hasLeft.current) event.preventDefault();
          hasLeft.current = false;
        }}
      >
        <div className="flex items-center justify-between font-medium text-sm">
          当前工作附件
          <PopoverClose asChild>
            <Button variant="ghost" size="icon-sm" aria-label="关闭附件">
              <X />
            </Button>
          </PopoverClose>
        </div>
        <p className="text-ink-soft text-xs">交给Velmora参考的资料。在别的工作里让它查找以前的内容时，也可能用到。</p>
        <Suspense fallback={<div className="h-12" />}>
          <AttachmentTrees
            sessionId={sessionId}
            model={model}
            paths={paths}
            showsSaved={showsSaved}
            onShowsSavedChange={setShowsSaved}
            onLeave={() => {
              hasLeft.current = true;
              onOpenChange(false);
            }}
          />
        </Suspense>
        <div className="flex gap-2">
          {model.workspace && (
            <Button variant="outline" size="sm" className="grow" onClick={() => void addFiles()}>
              <FilePlus />
              添加文件
            </Button>
          )}
          <Button variant="outline" size="sm" className="grow" onClick={() => void addFolder()}>
            <FolderPlus />
            附加文件夹
          </Button>
        </div>
      </PopoverContent>
    </Popover>
  );
}
