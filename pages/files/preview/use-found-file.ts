import { useCallback, useState } from "react";
import type { PreviewTarget } from "../../state/files.ts";
import { buildOpenFileContext, resolvePreviewFilePath } from "../preview-paths.ts";

/**
 * The file that a preview shows, for the toolbar around it: the file as named, until the preview has found where it
 * really is.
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
