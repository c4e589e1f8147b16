// One attached file or folder, as a chip above the composer.
import { FolderInput, X } from "lucide-react";
import type { ReactNode } from "react";
import { FileIcon } from "../../../rendering/chips/file-icon.tsx";
import { useOpenFilePreview } from "../../../state/open-file.ts";
import { Button } from "../../../ui/button.tsx";
import { Tooltip } from "../../../ui/tooltip.tsx";
import { runAttachmentStep } from "./attachment-step.ts";
import type { AttachedPath } from "./session-attachments.ts";
import { useSessionAttachments } from "./use-session-attachments.ts";

interface AttachedPathProps {
  sessionId: string;
  attached: AttachedPath;
}

/** `onOpenList` opens the list of attachments. A click on a folder does this, because folders have no preview. */
export function AttachedPathChip({ sessionId, attached, onOpenList }: AttachedPathProps & { onOpenList(): void }) {
  const { path, kind, name } = attached;
  const { workspace, basePaths, detach, saveToWorkspace } = useSessionAttachments(sessionId);
  const openFilePreview = useOpenFilePreview();
  const open = () => openFilePreview(sessionId, { filePath: path, previewOnly: true, basePaths });
  const remove = () => void runAttachmentStep(() => detach(path, kind, "session"));
  const copy = kind === "file" && workspace && (() => void runAttachmentStep(() => saveToWorkspace(path)));
  const isFolder = attached.kind === "folder";
  return (
    <span title={attached.path} className="flex h-8 max-w-60 items-center rounded-md border border-line bg-page pr-0.5">
      <button
        type="button"
        onClick={isFolder ? onOpenList : open}
        className="flex h-full min-w-0 items-center gap-1.5 rounded-md pr-1 pl-2 text-xs hover:bg-hover"
      >
        <FileIcon name={name} isDirectory={isFolder} size={14} />
        <span className="truncate">{name}</span>
      </button>
      {copy && (
        <SmallButton
          label={`保存到项目：${name}`}
          hint="保存副本到项目，原附件保留"
          icon={<FolderInput />}
          onClick={copy}
        />
      )}
      <SmallButton label={`移除附件引用：${name}`} hint="移除引用，保留原文件" icon={<X />} onClick={remove} />
    </span>
  );
}

interface SmallButtonProps {
  label: string;
  hint: string;
  icon: ReactNode;
  onClick(): void;
}

function SmallButton({ label, hint, icon, onClick }: SmallButtonProps) {
  return (
    <Tooltip content={hint}>
      <Button variant="ghost" size="icon-sm" className="size-6 [&_svg]:size-3.5" aria-label={label} onClick={onClick}>
        {icon}
      </Button>
    </Tooltip>
  );
}
