// Manages what is attached to a work: files and folders that stay where they are, and that every message of the work may use.
import { useAtomValue, useStore } from "jotai";
import { FilePlus, FolderPlus, Paperclip, X } from "lucide-react";
import { toast } from "sonner";
import { formatFileList } from "../../../rendering/parts/attachment-files.ts";
import { Button } from "../../../ui/button.tsx";
import { Popover, PopoverClose, PopoverContent, PopoverTrigger } from "../../../ui/popover.tsx";
import { workAtomFamily } from "../../work.ts";
import { AttachedPathRow } from "./attached-path.tsx";
import { runAttachmentStep } from "./attachment-step.ts";
import { attachedPathsAtomFamily, attachPath, uploadToWork } from "./session-attachments.ts";

interface AttachmentsPopoverProps {
  sessionId: string;
  isOpen: boolean;
  onOpenChange(isOpen: boolean): void;
}

export function AttachmentsPopover({ sessionId, isOpen, onOpenChange }: AttachmentsPopoverProps) {
  const store = useStore();
  const paths = useAtomValue(attachedPathsAtomFamily(sessionId));
  const { workspace } = useAtomValue(workAtomFamily(sessionId));

  const addFiles = (workspaceSlug: string) =>
    runAttachmentStep(async () => {
      const picked = await pageBridge.openFileDialog();
      await uploadToWork(store, sessionId, workspaceSlug, picked);
      const skipped = picked.skippedFiles?.map((file) => file.filename) ?? [];
      if (skipped.length > 0) toast.warning(`以下文件无法读取，已跳过：${formatFileList(skipped)}`);
    });
  const addFolder = () =>
    runAttachmentStep(async () => {
      const folder = await pageBridge.openFolderDialog();
      if (folder) await attachPath(store, sessionId, folder.path, "folder");
    });
  return (
    <Popover open={isOpen} onOpenChange={onOpenChange}>
      <PopoverTrigger asChild>
        <Button variant="ghost" size="sm" aria-label="管理附件" className="gap-1.5 px-2 font-normal">
          <Paperclip />
          {paths.length > 0 ? `附件 ${paths.length}` : "附件"}
        </Button>
      </PopoverTrigger>
      <PopoverContent side="top" align="start" aria-label="附件管理" className="flex w-88 flex-col p-3">
        <div className="flex items-center justify-between font-medium text-sm">
          当前工作附件
          <PopoverClose asChild>
            <Button variant="ghost" size="icon-sm" aria-label="关闭附件">
              <X />
            </Button>
          </PopoverClose>
        </div>
        <p className="text-ink-soft text-xs">交给Velmora参考的资料，只用于这项工作。</p>
        <div className="-mx-1 my-2 min-h-0 overflow-y-auto">
          {paths.map((attached) => (
            <AttachedPathRow
              key={attached.path}
              sessionId={sessionId}
              attached={attached}
              onLeave={() => onOpenChange(false)}
            />
          ))}
          {paths.length === 0 && (
            <p className="px-1 py-3 text-ink-soft text-sm">
              添加文件供当前工作使用；需要共用时，可在文件菜单中保存到项目。
            </p>
          )}
        </div>
        <div className="flex gap-2">
          {workspace && (
            <Button variant="outline" size="sm" className="grow" onClick={() => void addFiles(workspace.slug)}>
              <FilePlus />
              添加文件
            </Button>
          )}
          <Button variant="outline" size="sm" className="grow" onClick={() => void addFolder()}>
            <FolderPlus />
            引用文件夹
          </Button>
        </div>
      </PopoverContent>
    </Popover>
  );
}
