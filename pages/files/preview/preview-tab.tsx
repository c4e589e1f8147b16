// Shows a session's file in a tab.
import { useAtomValue, useSetAtom } from "jotai";
import { PanelRight } from "lucide-react";
import { useEffect } from "react";
import { previewTabId, previewTabTitle } from "../../rules/tabs.ts";
import { uiCopy } from "../../rules/ui-copy.ts";
import { type PreviewTarget, previewTargetAtom } from "../../state/files.ts";
import { sessionPathAtom } from "../../state/sessions.ts";
import { movePreviewToSplitAtom } from "../../state/tab-navigation.ts";
import { tabsAtom } from "../../state/tabs.ts";
import { FLOATING } from "../../ui/focus-return.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { Tooltip } from "../../ui/tooltip.tsx";
import { useWindowEvent } from "../../ui/window-event.ts";
import { DefaultAppOpenButton } from "../default-app.tsx";
import { getParentDirectory } from "../preview-paths.ts";
import { DiffTabContent } from "./diff-tab-content.tsx";
import { PreviewNote } from "./preview-note.tsx";
import { useFoundFile } from "./use-found-file.ts";

const TAKES_ESCAPE = `input, textarea, [contenteditable=true], ${FLOATING}`;

export default function PreviewTabContent({ sessionId }: { sessionId: string }) {
  const target = useAtomValue(previewTargetAtom).get(sessionId);
  const setTabs = useSetAtom(tabsAtom);
  const [id, title] = [previewTabId(sessionId), previewTabTitle(target?.filePath ?? "文件预览")];
  useEffect(() => {
    setTabs((tabs) => {
      const isOld = tabs.some((tab) => tab.id === id && tab.title !== title);
      return isOld ? tabs.map((tab) => (tab.id === id ? { ...tab, title } : tab)) : tabs;
    });
  }, [id, title, setTabs]);
  if (target) return <OpenFile key={target.filePath} sessionId={sessionId} target={target} />;
  return (
    <div className="flex h-full flex-col">
      <p className="flex h-9 shrink-0 items-center border-line border-b px-4 text-ink-soft text-xs">预览已关闭</p>
      <PreviewNote>{uiCopy.noPreview}</PreviewNote>
    </div>
  );
}

function OpenFile({ sessionId, target }: { sessionId: string; target: PreviewTarget }) {
  const folder = useAtomValue(sessionPathAtom).get(sessionId) ?? "";
  const { path, access, onFound } = useFoundFile(sessionId, target, folder);
  const moveToSplit = useSetAtom(movePreviewToSplitAtom);
  const leave = () => moveToSplit(previewTabId(sessionId));
  useWindowEvent("keydown", (event) => {
    const { key, isComposing, defaultPrevented, target } = event as KeyboardEvent;
    const isTaken = isComposing || defaultPrevented || (target as Element).closest?.(TAKES_ESCAPE);
    if (key === "Escape" && !isTaken) leave();
  });
  return (
    <DiffTabContent
      {...target}
      sessionId={sessionId}
      dirPath={target.dirPath || folder || getParentDirectory(target.filePath, folder)}
      onFound={onFound}
      toolbarActions={
        <>
          <DefaultAppOpenButton filePath={path} access={access} />
          <Tooltip side="bottom" content={uiCopy.previewBeside}>
            <IconButton label="切换为侧边分屏" title={undefined} icon={PanelRight} onClick={leave} />
          </Tooltip>
        </>
      }
    />
  );
}
