// The page of a window that shows one file. The URL of the page contains the id under which the core knows the file.
import type { DetachedPreviewData } from "@velmora/shared/types/files.ts";
import { useStore } from "jotai";
import { CircleAlert } from "lucide-react";
import { useEffect, useState } from "react";
import { toast } from "sonner";
import { baseName } from "../../rules/paths.ts";
import { keepPreviewsUpToDate } from "../../state/preview-refresh.ts";
import { followSettings } from "../../state/settings.ts";
import { TabErrorBoundary } from "../../ui/tab-error-boundary.tsx";
import { TooltipProvider } from "../../ui/tooltip.tsx";
import { AppToaster } from "../../window/app-toaster.tsx";
import { PreferencesInitializer } from "../../window/preferences-initializer.tsx";
import { ThemeInitializer } from "../../window/theme-initializer.tsx";
import { DefaultAppOpenButton } from "../default-app.tsx";
import { saveUnsavedDrafts } from "../unsaved-drafts.ts";
import { DiffTabContent } from "./diff-tab-content.tsx";
import { PreviewNote } from "./preview-note.tsx";
import { useFoundFile } from "./use-found-file.ts";
import { SAVE_FAILURE } from "./use-preview-editing.ts";

export default function DetachedWindow() {
  const store = useStore();
  useEffect(() => followSettings(store), [store]);
  useEffect(() => {
    window.addEventListener("keydown", closeByKey, { capture: true });
    const stopListening = pageBridge.onPreviewLeave(leave);
    return () => {
      window.removeEventListener("keydown", closeByKey, { capture: true });
      stopListening();
    };
  }, []);
  return (
    <>
      <ThemeInitializer />
      <PreferencesInitializer />
      <TooltipProvider delayDuration={200}>
        <TabErrorBoundary>
          <DetachedPreviewApp />
        </TabErrorBoundary>
      </TooltipProvider>
      <AppToaster position="bottom-right" />
    </>
  );
}

/** Runs before all other key handlers. During text composition, Escape belongs to the input method. */
function closeByKey(event: KeyboardEvent): void {
  const hasCommand = event.ctrlKey || event.metaKey;
  if (event.altKey || event.isComposing || event.key?.toLowerCase() !== (hasCommand ? "w" : "escape")) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  leave();
}

function leave(): void {
  closeWhenSaved().catch((error) => console.error("[DetachedPreviewApp] 关闭窗口失败:", error));
}

/**
 * If something couldn't be saved, the window stays open, because one key press must not lose a text. The window can
 * still be closed with its close button.
 */
async function closeWhenSaved(): Promise<void> {
  const outcomes = await saveUnsavedDrafts();
  if (outcomes.includes("failed")) toast.error(SAVE_FAILURE);
  else if (!outcomes.includes("asked")) await pageBridge.windowClose();
}

function DetachedPreviewApp() {
  /** A text means that there is no request, and contains the reason. */
  const [request, setRequest] = useState<DetachedPreviewData | string>();
  useEffect(() => void loadRequest().then(setRequest), []);
  if (request === undefined) return <PreviewNote>正在打开预览...</PreviewNote>;
  if (typeof request !== "string") return <OpenFile request={request} />;
  return (
    <PreviewNote>
      <CircleAlert aria-hidden className="size-6 text-danger" />
      {request}
    </PreviewNote>
  );
}

async function loadRequest(): Promise<DetachedPreviewData | string> {
  const id = new URLSearchParams(location.search).get("previewId");
  if (!id) return "缺少预览窗口 ID";
  try {
    const request = await pageBridge.getDetachedPreviewData(id);
    if (request) document.title = request.title || baseName(request.filePath);
    return request ?? "预览数据已失效";
  } catch (error) {
    console.error("[DetachedPreviewApp] 加载预览数据失败:", error);
    return "加载预览数据失败";
  }
}

function OpenFile({ request }: { request: DetachedPreviewData }) {
  const store = useStore();
  const { sessionId, filePath, dirPath } = request;
  const { path, access, onFound } = useFoundFile(sessionId, request, dirPath);
  useEffect(() => keepPreviewsUpToDate(store, () => sessionId), [store, sessionId]);
  const openFile = (filePath: string) =>
    void pageBridge
      .openDetachedPreview({ sessionId, filePath, dirPath, previewOnly: true })
      .catch((error) => console.error("[DetachedPreviewApp] 打开链接失败:", error));
  return (
    <div className="flex h-full flex-col">
      {/* The path and the other buttons are in the toolbar of the preview. */}
      <header className="flex shrink-0 items-center gap-1 border-line border-b bg-side py-2 pr-2 pl-4">
        <h1 className="min-w-0 flex-1 truncate font-medium text-sm">{baseName(filePath)}</h1>
        <DefaultAppOpenButton filePath={path} access={access} />
      </header>
      <main className="min-h-0 flex-1">
        <DiffTabContent {...request} offersQuotes={false} onFound={onFound} openFile={openFile} />
      </main>
    </div>
  );
}
