// One attached file or folder: as a chip above the composer, and as a line of the attachments' own list.
import { useAtomValue, useStore } from "jotai";
import { AtSign, FolderInput, X } from "lucide-react";
import type { ReactNode } from "react";
import { toast } from "sonner";
import { useOpenFilePreview } from "../../../files/open-file-preview.ts";
import { FileIcon } from "../../../rendering/chips/file-icon.tsx";
import { insertFileMention } from "../../../shell/rules/file-drag.ts";
import { fileBaseName } from "../../../shell/rules/tabs.ts";
import { Button } from "../../../ui/button.tsx";
import { Tooltip } from "../../../ui/tooltip.tsx";
import { listBasePaths, workFoldersAtomFamily } from "../../folders.ts";
import { workAtomFamily } from "../../work.ts";
import { runAttachmentStep } from "./attachment-step.ts";
import { type AttachedPath, copyToProject, detachPath } from "./session-attachments.ts";

interface AttachedPathProps {
  sessionId: string;
  attached: AttachedPath;
}

function useAttachedPath(sessionId: string, { path, kind }: AttachedPath) {
  const store = useStore();
  const { workspace } = useAtomValue(workAtomFamily(sessionId));
  const folders = useAtomValue(workFoldersAtomFamily(sessionId));
  const openFilePreview = useOpenFilePreview();
  return {
    name: fileBaseName(path),
    open: () => openFilePreview(sessionId, { filePath: path, previewOnly: true, basePaths: listBasePaths(folders) }),
    detach: () => void runAttachmentStep(() => detachPath(store, sessionId, path, kind)),
    copyToProject:
      kind === "file" && workspace
        ? () =>
            void runAttachmentStep(async () => {
              await copyToProject(store, sessionId, workspace.slug, path);
              toast.success("已保存到项目，原附件保留");
            })
        : undefined,
  };
}

/** `onOpenList` shows where folders are managed: there is nothing to see in a folder itself. */
export function AttachedPathChip({ sessionId, attached, onOpenList }: AttachedPathProps & { onOpenList(): void }) {
  const { name, open, detach, copyToProject: copy } = useAttachedPath(sessionId, attached);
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
      <SmallButton label={`移除附件引用：${name}`} hint="移除引用，保留原文件" icon={<X />} onClick={detach} />
    </span>
  );
}

/** `onLeave` is called when the person goes on elsewhere. */
export function AttachedPathRow({ sessionId, attached, onLeave }: AttachedPathProps & { onLeave(): void }) {
  const { name, open, detach, copyToProject: copy } = useAttachedPath(sessionId, attached);
  const { path, kind } = attached;
  const isDirectory = kind === "folder";
  const leaving = (step: () => void) => () => {
    onLeave();
    step();
  };
  const mention = () => insertFileMention([{ path, name, isDirectory, scope: "session" }]);
  return (
    <div className="flex items-center gap-0.5 rounded-md pr-1 hover:bg-hover">
      <button
        type="button"
        title={path}
        onClick={leaving(isDirectory ? mention : open)}
        className="flex h-9 min-w-0 grow items-center gap-2 rounded-md px-2 text-left text-sm"
      >
        <FileIcon name={name} isDirectory={isDirectory} />
        <span className="truncate">{name}</span>
      </button>
      <SmallButton label={`引用到对话：${name}`} hint="引用到对话" icon={<AtSign />} onClick={leaving(mention)} />
      {copy && <SmallButton label={`保存到项目：${name}`} hint="保存到项目" icon={<FolderInput />} onClick={copy} />}
      <SmallButton label={`移除附件：${name}`} hint="移除附件" icon={<X />} onClick={detach} />
    </div>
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
