// Loads the content of a preview, from the cache if possible. Whenever the session's preview version increases, the
// file is checked, and loaded again if it has changed.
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
  /** The last loaded content. While `isStale` is true, this is an earlier version, or undefined. */
  entry?: PreviewContentEntry;
  isStale: boolean;
}

/** `file` has to be the same object until another file is shown. */
export function usePreviewContent(file: PreviewedFile): PreviewContent {
  const store = useStore();
  const version = useAtomValue(sessionPreviewVersionAtom).get(file.sessionId) ?? 0;
  const cached = useMemo(() => getCachedPreviewContent(keyOf(file, version)), [file, version]);
  const [loaded, setLoaded] = useState(cached && { version, entry: cached });
  if (cached && loaded?.version !== version) setLoaded({ version, entry: cached });
  // Reads the version from the store, because it may be newer than the rendered one.
  const isLatest = useEffectEvent((asked: number) => asked === versionOf(store, file));
  // Returns undefined if the entry was removed from the cache, because then the file has to be read again.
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
 * Reloads all previews of the session. If `content` is given, the preview of this file uses it instead of reading the
 * file.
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
