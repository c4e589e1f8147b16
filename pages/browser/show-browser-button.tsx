import { atom, useAtomValue, useSetAtom } from "jotai";
import { Globe } from "lucide-react";
import { useMemo } from "react";
import { previewPanelOpenAtom } from "../state/files.ts";
import { Button } from "../ui/button.tsx";
import { browserStateAtom, isBrowserOpen, showBrowserAtom } from "./cells.ts";

/** The button that shows a session's browser again when it is minimised or covered by the file preview. */
export function ShowBrowserButton({ sessionId }: { sessionId: string }) {
  const isAway = useAtomValue(
    useMemo(
      () =>
        atom((get) => {
          const isSeen = isBrowserOpen(get, sessionId) && !get(previewPanelOpenAtom).get(sessionId);
          return get(browserStateAtom).has(sessionId) && !isSeen;
        }),
      [sessionId],
    ),
  );
  const show = useSetAtom(showBrowserAtom);
  if (!isAway) return null;
  return (
    <Button variant="ghost" size="sm" aria-label="显示内置浏览器" onClick={() => show(sessionId)}>
      <Globe />
      浏览器
    </Button>
  );
}
