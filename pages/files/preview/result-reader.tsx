// The pane next to a conversation that shows a file of the session.
import { useAtomValue, useSetAtom, useStore } from "jotai";
import { AppWindow, Maximize2, X } from "lucide-react";
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { artifactKindLabels, classifyFileKind } from "../../rules/artifacts.ts";
import { baseName } from "../../rules/paths.ts";
import { setMapKey } from "../../state/collections.ts";
import { useAttachFileAndFocusComposer } from "../../state/composer-focus.ts";
import { type PreviewTarget, previewPanelOpenAtom, previewTargetAtom } from "../../state/files.ts";
import { documentOutlineOpenAtom } from "../../state/layout.ts";
import { openPreviewTab, openWithDefaultApp } from "../../state/open-file.ts";
import { sessionPathAtom } from "../../state/sessions.ts";
import { Button, type ButtonProps } from "../../ui/button.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { getParentDirectory } from "../preview-paths.ts";
import { DiffTabContent } from "./diff-tab-content.tsx";
import { isBinaryName } from "./preview-kind.ts";
import { PreviewNote } from "./preview-note.tsx";
import { useFoundFile } from "./use-found-file.ts";

/** The minimum width for showing the outline. */
const OUTLINE_WIDTH = 600;

export default function ResultReader({ sessionId }: { sessionId: string }) {
  const target = useAtomValue(previewTargetAtom).get(sessionId);
  const setPanels = useSetAtom(previewPanelOpenAtom);
  const close = (
    <IconButton
      label="关闭阅读器"
      icon={X}
      onClick={() => setPanels((panels) => setMapKey(panels, sessionId, false))}
    />
  );
  return (
    <aside ref={useHideOutlineIfNarrow()} aria-label="成果阅读器" className="flex h-full flex-col">
      {target ? (
        <OpenFile key={target.filePath} sessionId={sessionId} target={target} close={close} />
      ) : (
        <>
          <header className="flex justify-end p-2">{close}</header>
          <PreviewNote>打开一份成果，就能在这里阅读。</PreviewNote>
        </>
      )}
    </aside>
  );
}

function OpenFile({ sessionId, target, close }: { sessionId: string; target: PreviewTarget; close: ReactNode }) {
  const store = useStore();
  const folder = useAtomValue(sessionPathAtom).get(sessionId) ?? "";
  const { path, access, onFound } = useFoundFile(sessionId, target, folder);
  const attachFile = useAttachFileAndFocusComposer();
  const { filePath, previewOnly = false, readOnly } = target;
  const file = { ...target, sessionId, dirPath: target.dirPath || folder || getParentDirectory(filePath, folder) };
  const name = baseName(filePath);
  const kind = classifyFileKind(filePath);
  // Only texts can be compared. If the name doesn't show the type, the preview reports it.
  const [hasBinaryContent, setBinaryContent] = useState(false);
  const isBinary = hasBinaryContent || isBinaryName(filePath);

  const showVersion = (previewOnly: boolean) =>
    store.set(previewTargetAtom, (targets) => setMapKey(targets, sessionId, { ...target, previewOnly }));
  const detach = () =>
    pageBridge
      .openDetachedPreview({ ...file, title: name })
      .catch((error) => console.error("[ResultReader] 打开独立窗口失败:", error));
  return (
    <>
      <header className="shrink-0 border-line border-b px-2 pt-2 pb-1.5">
        <div className="flex items-center gap-0.5 pl-2">
          <span className="shrink-0 rounded bg-hover px-1.5 py-0.5 text-ink-soft text-xs">
            {artifactKindLabels[kind]}
          </span>
          <strong title={path} className="mr-auto truncate px-1.5 font-semibold">
            {name}
          </strong>
          <IconButton label="在独立窗口阅读" icon={AppWindow} onClick={detach} />
          <IconButton label="单页阅读" icon={Maximize2} onClick={() => openPreviewTab(store, sessionId, filePath)} />
          {close}
        </div>
        <div className="mt-1 flex flex-wrap gap-0.5">
          <TextButton aria-pressed={previewOnly} onClick={() => showVersion(true)}>
            当前版本
          </TextButton>
          {(!previewOnly || !isBinary) && (
            <TextButton aria-pressed={!previewOnly} onClick={() => showVersion(false)}>
              查看改动
            </TextButton>
          )}
          <span className="flex-1" />
          {!readOnly && <TextButton onClick={() => attachFile({ sessionId, path, name })}>继续修改</TextButton>}
          <TextButton onClick={() => openWithDefaultApp(path, access)}>用默认应用打开</TextButton>
        </div>
      </header>
      <div data-kind={kind} className="min-h-0 flex-1">
        <DiffTabContent {...file} onFound={onFound} onContent={setBinaryContent} />
      </div>
    </>
  );
}

function TextButton(props: ButtonProps) {
  return (
    <Button variant="ghost" size="sm" className="h-7 px-2 aria-pressed:bg-hover aria-pressed:text-ink" {...props} />
  );
}

/** Closes the outline while the pane is too narrow. When the pane is closed, the outline is restored. */
function useHideOutlineIfNarrow() {
  const store = useStore();
  const reader = useRef<HTMLElement>(null);
  useLayoutEffect(() => {
    const before = store.get(documentOutlineOpenAtom);
    const watcher = new ResizeObserver(([size]) => {
      if (size && size.contentRect.width < OUTLINE_WIDTH) store.set(documentOutlineOpenAtom, false);
    });
    if (reader.current) watcher.observe(reader.current);
    return () => {
      watcher.disconnect();
      store.set(documentOutlineOpenAtom, before);
    };
  }, [store]);
  return reader;
}
