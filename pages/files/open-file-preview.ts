// The one way in which pages open a file of a work. Where it opens is the person's choice: beside the conversation, or as a page of
// its own. As long as there is no preview page, the file opens with the program that the system has for it.

import { useStore } from "jotai";
import type { Store } from "jotai/vanilla";
import { useCallback } from "react";
import { toast } from "sonner";
import { getIpcErrorMessage } from "../shell/rules/errors.ts";
import { fileBaseName, openTab, previewTabTitle } from "../shell/rules/tabs.ts";
import { setMapKey } from "../shell/state/collections.ts";
import { type PreviewTarget, previewPanelOpenAtom, previewTargetAtom } from "../shell/state/files.ts";
import { previewModePrefAtom } from "../shell/state/layout.ts";
import { sessionPathAtom } from "../shell/state/sessions.ts";
import { activeTabIdAtom, tabsAtom } from "../shell/state/tabs.ts";

const HAS_PREVIEW_PAGE: boolean = false;

export type OpenFilePreview = (sessionId: string, target: PreviewTarget) => void;

export function useOpenFilePreview(): OpenFilePreview {
  const store = useStore();
  return useCallback((sessionId, target) => openFilePreview(store, sessionId, target), [store]);
}

function openFilePreview(store: Store, sessionId: string, target: PreviewTarget): void {
  store.set(previewTargetAtom, (targets) => setMapKey(targets, sessionId, target));
  if (!HAS_PREVIEW_PAGE) {
    void openWithSystem(store, sessionId, target);
    return;
  }
  const isBeside = store.get(previewModePrefAtom) === "split";
  store.set(previewPanelOpenAtom, (panels) => setMapKey(panels, sessionId, isBeside));
  if (isBeside) return;
  const title = previewTabTitle(target.filePath);
  const { tabs, activeTabId } = openTab(store.get(tabsAtom), { type: "preview", sessionId, title });
  store.set(tabsAtom, tabs);
  store.set(activeTabIdAtom, activeTabId);
}

/** Files that a program only shows. Whatever the system might run instead is left to the person, in the file manager. */
const SHOWN_BY_PROGRAMS = new Set(
  [
    "txt md markdown log csv tsv json jsonc json5 xml yaml yml toml ini env lock diff patch html htm css scss less sql",
    "ts tsx jsx go rs java kt swift c h cpp hpp cs",
    "pdf epub rtf doc docx xls xlsx ppt pptx odt ods odp pages numbers key",
    "png jpg jpeg gif webp svg bmp ico tif tiff heic avif mp3 wav m4a ogg flac mp4 webm mov mkv avi zip",
  ].flatMap((line) => line.split(" ")),
);

async function openWithSystem(store: Store, sessionId: string, target: PreviewTarget): Promise<void> {
  const { filePath, basePaths = [], dirPath = store.get(sessionPathAtom).get(sessionId) } = target;
  const access = { sessionId, candidateBasePaths: [...basePaths, ...(dirPath ? [dirPath] : [])] };
  try {
    const file = await pageBridge.resolveFilePath(filePath, access);
    if (!file) {
      toast.error(`未找到文件：${fileBaseName(filePath)}`);
      return;
    }
    const extension = /\.([^./\\]+)$/.exec(file.resolvedPath)?.[1]?.toLowerCase() ?? "";
    if (SHOWN_BY_PROGRAMS.has(extension)) await pageBridge.openFile(file.resolvedPath, access);
    else await pageBridge.showItemInFolder(file.resolvedPath);
  } catch (error) {
    toast.error(getIpcErrorMessage(error, "没能打开这个文件"));
  }
}
