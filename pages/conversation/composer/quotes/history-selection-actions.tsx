// Shows a menu beside text that is selected in the conversation, to quote it.
import { NEW_CHAT_TITLES } from "@velmora/shared/config/session-titles.ts";
import { useSetAtom } from "jotai";
import { useEffect, useRef, useState } from "react";
import { toast } from "sonner";
import { useOpenSideQuestion } from "../../../chat/side-question.ts";
import { SELECTION_POPOVER, SelectionActionPopover } from "../../../files/selection-action-popover.tsx";
import { uiCopy } from "../../../rules/ui-copy.ts";
import { setMapKey } from "../../../state/collections.ts";
import { quotedSelectionAtom } from "../../../state/composer.ts";
import { useFocusAgentSession } from "../../../state/composer-focus.ts";
import { getComposerInput } from "../composer-input.ts";
import { type HistorySelection, MAX_QUOTED_CHARACTERS, readHistorySelection } from "./history-selection.ts";

/** Must be rendered inside the list whose messages can be quoted. */
export function HistorySelectionActions({ sessionId }: { sessionId: string }) {
  const marker = useRef<HTMLSpanElement>(null);
  const [selected, setSelected] = useState<HistorySelection | null>(null);
  const setQuotes = useSetAtom(quotedSelectionAtom);
  const focusSession = useFocusAgentSession();
  const openSideQuestion = useOpenSideQuestion({
    log: "[AgentMessages] 打开历史选区聊天标签失败:",
    notice: "打开聊天标签失败",
  });
  useEffect(() => {
    const root = marker.current?.closest<HTMLElement>("[data-agent-presentation]");
    return root ? watchSelection(root, setSelected) : undefined;
  }, []);

  const isCut = selected?.isCut ?? false;
  useEffect(() => {
    if (!isCut) return;
    const limit = MAX_QUOTED_CHARACTERS;
    toast.warning(`已选中超过 ${limit} 字符，仅引用前 ${limit} 字符`, {
      id: `agent-history-selection-cap:${sessionId}`,
      duration: 3000,
    });
  }, [isCut, sessionId]);

  const end = () => {
    document.getSelection()?.removeAllRanges();
    setSelected(null);
  };
  const quote = ({ quote: record }: HistorySelection) => {
    // If the quote can't be inserted into the text, it becomes a chip above it.
    if (!getComposerInput(sessionId)?.insertAgentHistoryQuoteMention(record)) {
      setQuotes((quotes) => setMapKey(quotes, sessionId, record));
    }
    end();
    focusSession(sessionId);
    toast.success(uiCopy.quoteAdded);
  };
  return (
    <>
      <span ref={marker} hidden />
      {selected && (
        <SelectionActionPopover
          x={selected.x}
          y={selected.y}
          onAddToAgent={() => quote(selected)}
          onOpenChat={() =>
            void openSideQuestion(sessionId, NEW_CHAT_TITLES.aboutHistory, selected.quote, selected.message).then(end)
          }
        />
      )}
    </>
  );
}

const CAPTURE_DELAY_MS = 80;
const SELECTION_KEYS = [
  "Shift",
  "ArrowLeft",
  "ArrowRight",
  "ArrowUp",
  "ArrowDown",
  "Home",
  "End",
  "PageUp",
  "PageDown",
];
/** A selection in one of these elements can't be quoted. */
const ELSEWHERE = `[contenteditable=true], [data-input-mode], ${SELECTION_POPOVER}`;

/** Calls `onSelect` when the selection has stopped changing. Returns a function that stops this. */
function watchSelection(root: HTMLElement, onSelect: (selected: HistorySelection | null) => void): () => void {
  let timer: ReturnType<typeof setTimeout>;
  let isSelecting = false;
  const watch = new AbortController();
  const options = { signal: watch.signal };
  const capture = () => {
    clearTimeout(timer);
    timer = setTimeout(() => {
      if (!document.activeElement?.closest(ELSEWHERE)) onSelect(readHistorySelection(root));
    }, CAPTURE_DELAY_MS);
  };
  const isIn = (element: Element | null, { target }: Event) => element?.contains(target as Node) ?? false;

  document.addEventListener(
    "pointerdown",
    (event) => {
      if ((event.target as Element).closest(SELECTION_POPOVER)) return;
      onSelect(null);
      isSelecting = isIn(root, event);
    },
    { ...options, capture: true },
  );
  // Listens on the document, because the pointer may be outside the list when it is released.
  document.addEventListener(
    "pointerup",
    () => {
      if (isSelecting) capture();
      isSelecting = false;
    },
    options,
  );
  document.addEventListener("pointercancel", () => (isSelecting = false), options);
  document.addEventListener(
    "keyup",
    (event) => (event.shiftKey || SELECTION_KEYS.includes(event.key)) && capture(),
    options,
  );
  return () => {
    watch.abort();
    clearTimeout(timer);
  };
}
