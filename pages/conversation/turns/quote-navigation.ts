// Shows where in the conversation a quote was taken from: the list goes there and marks the words until the next press.
import "./quote-navigation.css";
import { atom, useAtomValue } from "jotai";
import { type RefObject, useEffect } from "react";
import type { QuotedSelection } from "../../files/selection-quotes.ts";
import type { MessageList } from "../../rendering/list/message-list-scroller.tsx";
import { goToMessage } from "../../rendering/list/scroll-position-keeper.ts";
import { findDrawnMessage } from "../../rendering/list/visible-messages.ts";
import { createTextRange } from "./text-offsets.ts";

/** The quote to show. The same one may be asked for again: each request is a new object. */
export const quoteNavigationAtom = atom<{ sessionId: string; quote: QuotedSelection } | null>(null);

const HIGHLIGHT = "velmora-agent-history-quote";

export function useQuoteNavigation(sessionId: string, list: RefObject<MessageList | null>): void {
  const request = useAtomValue(quoteNavigationAtom);
  useEffect(() => {
    const clear = () => void CSS.highlights.delete(HIGHLIGHT);
    document.addEventListener("pointerdown", clear, { capture: true });
    return () => {
      document.removeEventListener("pointerdown", clear, { capture: true });
      clear();
    };
  }, []);

  useEffect(() => {
    CSS.highlights.delete(HIGHLIGHT);
    const quote = request?.sessionId === sessionId ? request.quote : undefined;
    if (quote?.sourceType !== "agent-history" || !quote.messageId) return;
    const frame = requestAnimationFrame(() => {
      const root = list.current?.scrollRef.current;
      const message = root && findDrawnMessage(root, quote.messageId!);
      const range = message && createTextRange(message, quote.selectionStart ?? -1, quote.selectionEnd ?? -1);
      if (!list.current || !range) return;
      const wordsBelowTop = range.getBoundingClientRect().top - message.getBoundingClientRect().top;
      goToMessage(list.current, quote.messageId!, root.clientHeight / 3 - wordsBelowTop);
      CSS.highlights.set(HIGHLIGHT, new Highlight(range));
    });
    return () => cancelAnimationFrame(frame);
  }, [request, sessionId, list]);
}
