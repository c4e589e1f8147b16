import { atom, useAtomValue, useSetAtom } from "jotai";
import { Globe } from "lucide-react";
import { useMemo } from "react";
import { previewPanelOpenAtom } from "../state/files.ts";
import { Button } from "../ui/button.tsx";
import { browserStateAtom, isBrowserOpen, showBrowserAtom } from "./cells.ts";

/** Leads back to a session's browser while it is minimised, or the reader stands in its place. */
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
