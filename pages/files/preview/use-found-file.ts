import { useCallback, useState } from "react";
import type { PreviewTarget } from "../../state/files.ts";
import { buildOpenFileContext, resolvePreviewFilePath } from "../preview-paths.ts";

/**
 * Returns the path of the previewed file for the toolbar. This is the requested path until the preview has found the
 * actual one.
 */
export function useFoundFile(sessionId: string, target: PreviewTarget, folder: string) {
  const named = resolvePreviewFilePath(target, folder);
  const [found, setFound] = useState<{ named: string; path: string }>();
  return {
    path: found?.named === named ? found.path : named,
    access: buildOpenFileContext(sessionId, target, folder),
    onFound: useCallback((path: string) => setFound({ named, path }), [named]),
  };
}
