import { useAtomValue } from "jotai";
import type { KeyboardEvent, SyntheticEvent } from "react";
import { useOpenFilePreview } from "../../state/open-file.ts";
import { currentAgentSessionIdAtom } from "../../state/sessions.ts";
import { Tooltip } from "../../ui/tooltip.tsx";
import { useBasePaths } from "../chips/base-paths.tsx";

/** Opens the file of a tool call. It is inside the call's row, which is a button too and must not get the event. */
export function ToolFilePreviewLink({ filePath }: { filePath: string | undefined }) {
  const sessionId = useAtomValue(currentAgentSessionIdAtom);
  const openFilePreview = useOpenFilePreview();
  // The model may give a path that is relative to its working folder.
  const basePaths = useBasePaths();
  if (!sessionId || !filePath) return null;
  const open = (event: SyntheticEvent) => {
    event.stopPropagation();
    event.preventDefault();
    openFilePreview(sessionId, { filePath, previewOnly: true, readOnly: true, basePaths: [...basePaths] });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === "Enter" || event.key === " ") open(event);
  };
  return (
    <Tooltip content="预览文件">
      {/* biome-ignore lint/a11y/useSemanticElements: a button can't contain another button */}
      <span
        role="button"
        tabIndex={0}
        onClick={open}
        onKeyDown={onKeyDown}
        className="shrink-0 rounded px-1 text-accent text-xs hover:bg-accent/10"
      >
        预览
      </span>
    </Tooltip>
  );
}
