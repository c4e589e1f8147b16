// What a preview shows: from the cache when it is there. Whenever the session's version moves on, the file is looked
// at, and loaded anew if somebody has written it.
import { useAtomValue, useStore } from "jotai";
import type { Store } from "jotai/vanilla";
import { useEffect, useEffectEvent, useMemo, useState } from "react";
import { bumpMapKey } from "../../state/collections.ts";
import { sessionPreviewVersionAtom } from "../../state/files.ts";
import {
  getCachedPreviewContent,
  hasPreviewContent,
  invalidateFilePreviewCache,
  type PreviewContentEntry,
  type PreviewContentKey,
  setCachedPreviewContent,
} from "../preview-contents.ts";
import { loadPreview, type PreviewedFile } from "./load-preview.ts";

export interface PreviewContent {
  version: number;
  /** What was loaded last. While `isStale` is true, this is an earlier version, or undefined. */
  entry?: PreviewContentEntry;
  isStale: boolean;
}

/** `file` must stay the same object as long as it means the same file. */
export function usePreviewContent(file: PreviewedFile): PreviewContent {
  const store = useStore();
  const version = useAtomValue(sessionPreviewVersionAtom).get(file.sessionId) ?? 0;
  const cached = useMemo(() => getCachedPreviewContent(keyOf(file, version)), [file, version]);
  const [loaded, setLoaded] = useState(cached && { version, entry: cached });
  if (cached && loaded?.version !== version) setLoaded({ version, entry: cached });
  // Reads the version from the store, which may be newer than the one that was drawn.
  const isLatest = useEffectEvent((asked: number) => asked === versionOf(store, file));
  // Not if the entry was removed from the cache: that means that the file must be read again.
  const known = useEffectEvent(() =>
    loaded && hasPreviewContent(keyOf(file, loaded.version)) ? loaded.entry : undefined,
  );

  useEffect(() => {
    if (cached) return;
    let isWanted = true;
    void loadPreview(file, known()).then((entry) => {
      if (!isWanted || !isLatest(version)) return;
      setCachedPreviewContent(keyOf(file, version), entry);
      setLoaded({ version, entry });
    });
    return () => {
      isWanted = false;
    };
  }, [file, version, cached]);
  return { version, entry: loaded?.entry, isStale: loaded?.version !== version };
}

/**
 * Makes every preview of the session load again. If `content` is given, this file's preview shows it without reading
 * the file.
 */
export function refreshPreviews(store: Store, file: PreviewedFile, content?: PreviewContentEntry): void {
  if (file.previewOnly) invalidateFilePreviewCache(file.sessionId, file.filePath);
  if (content) setCachedPreviewContent(keyOf(file, versionOf(store, file) + 1), content);
  store.set(sessionPreviewVersionAtom, (versions) => bumpMapKey(versions, file.sessionId));
}

function versionOf(store: Store, { sessionId }: PreviewedFile): number {
  return store.get(sessionPreviewVersionAtom).get(sessionId) ?? 0;
}

function keyOf(file: PreviewedFile, version: number): PreviewContentKey {
  const { sessionId, filePath, previewOnly, dirPath, gitRoot = "", basePaths = [], baseRef } = file;
  const location = JSON.stringify({ dirPath, gitRoot, basePaths, baseRef });
  return { sessionId, kind: previewOnly ? "preview" : "diff", filePath, version, location };
}
