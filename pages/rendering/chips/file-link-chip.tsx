// A file that is named in a message, as a small button that opens it.
import { useAtomValue } from "jotai";
import { useRef } from "react";
import { toast } from "sonner";
import { shownFolder } from "../../rules/paths.ts";
import { useOpenFilePreview } from "../../state/open-file.ts";
import { currentAgentSessionIdAtom, workspacesAtom } from "../../state/sessions.ts";
import { classNames } from "../../ui/class-names.ts";
import { DropdownMenuItem, DropdownMenuSeparator } from "../../ui/dropdown-menu.tsx";
import { TextMenu } from "../../ui/text-menu.tsx";
import { Tooltip } from "../../ui/tooltip.tsx";
import { lastSegment, splitLineSuffix } from "../markdown/file-paths.ts";
import { useBasePaths } from "./base-paths.tsx";
import { CHIP, CHIP_ICON, CHIP_TEXT } from "./chip-styles.ts";
import { FileIcon } from "./file-icon.tsx";
import { FileName } from "./file-name.tsx";
import { useFileResolution } from "./file-resolution.ts";

interface FileLinkChipProps {
  /** May end with a line number, as in "a.ts:12". */
  filePath: string;
  /** Used instead of the base paths of the message. */
  basePaths?: readonly string[];
  className?: string;
}

export function FileLinkChip({ filePath, basePaths, className }: FileLinkChipProps) {
  const chip = useRef<HTMLButtonElement>(null);
  const surroundings = useBasePaths();
  const folders = basePaths && basePaths.length > 0 ? basePaths : surroundings;
  const { path, suffix } = splitLineSuffix(filePath);
  const name = lastSegment(path) || path;
  const { resolved, resolve } = useFileResolution(path, folders, chip);
  const isMissing = resolved === null;

  const sessionId = useAtomValue(currentAgentSessionIdAtom);
  const workspaces = useAtomValue(workspacesAtom);
  const openFilePreview = useOpenFilePreview();
  const candidates = folders.length > 0 ? [...folders] : undefined;
  const open = () => {
    if (sessionId) openFilePreview(sessionId, { filePath: path, previewOnly: true, basePaths: candidates });
  };
  const show = async () => {
    const isShown = await pageBridge.showItemInFolder(path, candidates).catch(() => false);
    if (!isShown) toast.error(`未找到文件：${name}`);
  };

  const items = (
    <>
      <DropdownMenuItem onSelect={open}>打开预览</DropdownMenuItem>
      <DropdownMenuSeparator />
      <DropdownMenuItem onSelect={show}>在文件管理器中显示</DropdownMenuItem>
    </>
  );
  return (
    <Tooltip content={isMissing ? `文件不存在: ${filePath.trim()}` : resolved ? resolved + suffix : filePath.trim()}>
      <TextMenu items={items}>
        <button
          ref={chip}
          type="button"
          data-missing={isMissing || undefined}
          onClick={open}
          onPointerEnter={resolve}
          className={classNames(
            CHIP,
            "select-text border border-line bg-raised text-ink leading-[1.55] hover:border-ink-soft/50 hover:bg-hover/60",
            isMissing && "border-dashed text-ink-soft",
            className,
          )}
        >
          <FileIcon name={name} size={12} className={CHIP_ICON} />
          <FileName folder={shownFolder(path, folders, workspaces)} name={name + suffix} className={CHIP_TEXT} />
        </button>
      </TextMenu>
    </Tooltip>
  );
}
