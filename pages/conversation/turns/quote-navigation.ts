// Scrolls to the place in the conversation from which a quote was taken, and highlights the words until the next press
// of the pointer.
import "./quote-navigation.css";
import { atom, useAtomValue } from "jotai";
import { type RefObject, useEffect } from "react";
import type { MessageList } from "../../rendering/list/message-list-scroller.tsx";
import { goTo } from "../../rendering/list/scroll-position-keeper.ts";
import { findDrawnMessage } from "../../rendering/list/visible-messages.ts";
import type { QuotedSelection } from "../../rules/selection-quotes.ts";
import { createTextRange, positionAtTextOffset } from "./text-offsets.ts";

/** The quote to show. Each request is a new object, so that the same quote can be requested again. */
export const quoteNavigationAtom = atom<{ sessionId: string; quote: QuotedSelection } | null>(null);

const HIGHLIGHT = "velmora-agent-history-quote";
/**
 * In a message that was just rendered, the language labels of code blocks and the texts of diagrams appear later, which
 * shifts the positions of words.
 */
const SETTLING_MS = 1000;
const withoutSpace = (text = "") => text.replace(/\s+/g, "");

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
    const lastTry = performance.now() + SETTLING_MS;
    let timer = 0;
    const { text, messageId, selectionStart: start = -1, selectionEnd: end = -1 } = quote;
    const show = () => {
      const root = list.current?.scrollRef.current;
      const message = root && findDrawnMessage(root, messageId);
      const range = message && createTextRange(message, start, end);
      if (withoutSpace(range?.toString()) !== withoutSpace(text) && performance.now() < lastTry) {
        timer = window.setTimeout(show, 50);
        return;
      }
      const firstLetter = range && positionAtTextOffset(message, start + 1);
      if (!list.current || !firstLetter) return;
      goTo(list.current, firstLetter.node.parentElement!, root.clientHeight / 3);
      CSS.highlights.set(HIGHLIGHT, new Highlight(range));
    };
    timer = window.setTimeout(show);
    return () => clearTimeout(timer);
  }, [request, sessionId, list]);
}
