import { useCallback, useState } from "react";
import type { PreviewTarget } from "../../state/files.ts";
import { buildOpenFileContext, resolvePreviewFilePath } from "../preview-paths.ts";

/** For what stands around a preview and acts on its file: the one that the preview has found, once it has. */
export function useFoundFile(sessionId: string, target: PreviewTarget, folder: string) {
  const named = resolvePreviewFilePath(target, folder);
  const [found, setFound] = useState<{ named: string; path: string }>();
  return {
    path: found?.named === named ? found.path : named,
    access: buildOpenFileContext(sessionId, target, folder),
    onFound: useCallback((path: string) => setFound({ named, path }), [named]),
  };
}
