// Offers to quote text that is selected in the scratch pad.
import type { Editor } from "@tiptap/core";
import { NEW_CHAT_TITLES } from "@velmora/shared/config/session-titles.ts";
import { headOf } from "@velmora/shared/utils/cut-text.ts";
import { useStore } from "jotai";
import { useEffect, useState } from "react";
import { toast } from "sonner";
import { useOpenSideQuestion } from "../../chat/side-question.ts";
import { setMapKey } from "../../state/collections.ts";
import { type QuotedSelection, quotedSelectionAtom } from "../../state/composer.ts";
import { useFocusAgentSession } from "../../state/composer-focus.ts";
import { currentAgentSessionIdAtom } from "../../state/sessions.ts";
import { SELECTION_POPOVER, SelectionActionPopover } from "../selection-action-popover.tsx";
import { targetSessionIdAtom } from "./pad-actions.ts";
import { normalizeSelectionText } from "./pad-rules.ts";

interface Selected {
  text: string;
  x: number;
  y: number;
}

export function PadSelectionActions({ editor }: { editor: Editor }) {
  const store = useStore();
  const focusSession = useFocusAgentSession();
  const openSideQuestion = useOpenSideQuestion({
    log: "[ScratchPad] 打开草稿选区右侧问答失败:",
    notice: "打开右侧问答失败",
  });
  const [selected, setSelected] = useState<Selected | null>(null);
  useEffect(() => (editor.isDestroyed ? undefined : watchSelection(editor.view.dom, setSelected)), [editor]);
  if (!selected) return null;

  const withQuote = (use: (sessionId: string, quote: QuotedSelection) => void) => () => {
    const sessionId = store.get(targetSessionIdAtom);
    if (!sessionId) return void toast.warning("请先打开一个Velmora工作，再引用草稿选区");
    const label = "草稿页";
    document.getSelection()?.removeAllRanges();
    setSelected(null);
    use(sessionId, {
      text: selected.text,
      filePath: label,
      sourceType: "scratch-pad",
      sourceLabel: label,
      capturedAt: Date.now(),
    });
  };
  const quoteToAgent = withQuote((sessionId, quote) => {
    store.set(quotedSelectionAtom, (quotes) => setMapKey(quotes, sessionId, quote));
    focusSession(sessionId);
  });
  const openChat = withQuote((sessionId, quote) => {
    // The drawer always belongs to the current session, so that is changed first.
    store.set(currentAgentSessionIdAtom, sessionId);
    void openSideQuestion(sessionId, NEW_CHAT_TITLES.aboutNotes, quote, editor.getText());
  });
  return <SelectionActionPopover x={selected.x} y={selected.y} onAddToAgent={quoteToAgent} onOpenChat={openChat} />;
}

const REST_MS = 80;

/** Reports the selection when it hasn't changed for a moment. Returns a function that stops watching. */
function watchSelection(content: HTMLElement, onSelect: (selected: Selected | null) => void): () => void {
  let timer: ReturnType<typeof setTimeout>;
  let isPressed = false;
  const evaluateSoon = () => {
    clearTimeout(timer);
    timer = setTimeout(() => onSelect(readSelection(content)), REST_MS);
  };
  const listeners: Record<string, (event: Event) => void> = {
    pointerdown({ target }) {
      if ((target as Element).closest(SELECTION_POPOVER)) return;
      onSelect(null);
      isPressed = content.contains(target as Node);
    },
    pointerup() {
      if (isPressed) evaluateSoon();
      isPressed = false;
    },
    pointercancel() {
      isPressed = false;
    },
    selectionchange() {
      if (isPressed) return;
      if (document.getSelection()?.isCollapsed === false) evaluateSoon();
      else onSelect(null);
    },
  };
  const watch = new AbortController();
  for (const [type, listener] of Object.entries(listeners)) {
    document.addEventListener(type, listener, { capture: true, signal: watch.signal });
  }
  return () => {
    watch.abort();
    clearTimeout(timer);
  };
}

const MAX_CHARACTERS = 2000;
const GAP_PX = 12;

function readSelection(content: HTMLElement): Selected | null {
  const selection = document.getSelection();
  if (!selection || selection.isCollapsed) return null;
  const range = selection.getRangeAt(0);
  const text = content.contains(range.commonAncestorContainer) && normalizeSelectionText(selection.toString());
  if (!text) return null;
  if (text.length > MAX_CHARACTERS) {
    const notice = `已选中超过 ${MAX_CHARACTERS} 字符，仅引用前 ${MAX_CHARACTERS} 字符`;
    toast.warning(notice, { id: "scratch-pad-selection-cap", duration: 3000 });
  }
  const whole = range.getBoundingClientRect();
  const box = whole.width || whole.height ? whole : (range.getClientRects()[0] ?? whole);
  return { text: headOf(text, MAX_CHARACTERS), x: box.left + box.width / 2, y: Math.max(GAP_PX, box.top - GAP_PX) };
}
