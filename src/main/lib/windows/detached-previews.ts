// Windows that show a single file of a session. The page's address contains an id, with which it asks for the file as
// long as the window is open.
import { basename } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { DetachedPreviewData, DetachedPreviewInput } from "@velmora/shared/types/files.ts";
import type { Host, HostWindow, Rect } from "../../../host/host.ts";
import { getSettings } from "../settings/settings-service.ts";
import { BRIDGE_SCRIPT, holdsMiddleOf, pageBackground, quitWithLastWindow, startsDark } from "./window-rules.ts";

const SMALLEST = { width: 640, height: 480 };
const LARGEST = { width: 1100, height: 760 };

/** How long a window may take to save and close. */
const PATIENCE_MS = 5000;

export type DetachedPreviews = ReturnType<typeof createDetachedPreviews>;

interface OpenPreview {
  data: DetachedPreviewData;
  window: Promise<HostWindow>;
}

export function createDetachedPreviews(host: Pick<Host, "app" | "tray" | "windows" | "displays" | "shell">) {
  /** By the file that they show. The entry is made before the window, so that a second request finds it. */
  const previews = new Map<string, OpenPreview>();

  async function createWindow({ id, title }: DetachedPreviewData, source?: HostWindow): Promise<HostWindow> {
    const window = await host.windows.create({
      url: `/index.html?${new URLSearchParams({ window: "detached-preview", previewId: id })}`,
      ...(await placeNear(source)),
      minWidth: SMALLEST.width,
      minHeight: SMALLEST.height,
      title,
      background: pageBackground(startsDark(getSettings(), host.shell.prefersDark())),
      bridgeScript: BRIDGE_SCRIPT,
    });
    window.on("ready", () => window.show());
    window.page.on("gone", () => window.destroy());
    window.page.on("leave", (url) => {
      if (/^https?:\/\//i.test(url)) void host.shell.openExternal(url);
    });
    quitWithLastWindow(host, window);
    return window;
  }

  async function placeNear(source?: HostWindow): Promise<Partial<Rect> & typeof LARGEST> {
    // If the displays aren't known, the system chooses the position.
    const displays = await host.displays.all().catch(() => []);
    const near = source?.alive() ? displays.find(({ bounds }) => holdsMiddleOf(bounds, source.bounds())) : undefined;
    const area = (near ?? displays[0])?.workArea;
    if (!area) return LARGEST;
    const width = Math.max(SMALLEST.width, Math.min(LARGEST.width, Math.floor(area.width * 0.88)));
    const height = Math.max(SMALLEST.height, Math.min(LARGEST.height, Math.floor(area.height * 0.86)));
    const [x, y] = [area.x + (area.width - width) / 2, area.y + (area.height - height) / 2];
    return { width, height, x: Math.round(x), y: Math.round(y) };
  }

  return {
    /** Returns the preview's id. If the file is already open, its window is brought to the front. */
    async open(request: DetachedPreviewInput, source?: HostWindow): Promise<string | null> {
      const { sessionId, filePath, dirPath, gitRoot, previewOnly, readOnly, basePaths = [] } = request;
      if (!sessionId || !filePath || !dirPath) return null;
      const signature = JSON.stringify([
        sessionId,
        filePath,
        dirPath,
        gitRoot,
        previewOnly === true,
        readOnly === true,
        basePaths,
      ]);
      const known = previews.get(signature);
      const id = `preview-${Date.now()}-${Math.random().toString(36).slice(2)}`;
      const data = known?.data ?? { ...request, id, title: request.title?.trim() || basename(filePath) || "文件预览" };
      const preview = known ?? { data, window: createWindow(data, source) };
      previews.set(signature, preview);
      try {
        const window = await preview.window;
        if (known) {
          if (window.isMinimized()) window.restore();
          window.show();
          window.focus();
        } else window.on("closed", () => previews.delete(signature));
        return data.id;
      } catch (error) {
        console.error("[预览窗口] 无法打开:", error);
        previews.delete(signature);
        return null;
      }
    },
    /**
     * Closes the windows beside a session that is deleted or moved, after they have saved what was typed. Fails if one of
     * them can't, because its file may then be out of reach.
     */
    async closeBeside(sessionId: string): Promise<void> {
      const beside = [...previews.values()].filter(({ data }) => data.sessionId === sessionId);
      const close = async ({ data, window: opening }: OpenPreview) => {
        const isLate = await Promise.race([leave(opening), pause(PATIENCE_MS, true, { ref: false })]);
        if (isLate) throw new Error(`“${data.title}”的窗口没能关闭，里面可能有没保存的修改。先关掉它，再试一次`);
      };
      await Promise.all(beside.map(close));
    },
    find: (id: string): DetachedPreviewData | null =>
      [...previews.values()].find(({ data }) => data.id === id)?.data ?? null,
  };
}

/** Lets the window save and close by itself. */
async function leave(opening: Promise<HostWindow>): Promise<void> {
  const window = await opening.catch(() => undefined);
  if (!window?.alive()) return;
  const closed = new Promise<void>((resolve) => window.on("closed", resolve));
  window.page.send("preview:leave");
  await closed;
}
