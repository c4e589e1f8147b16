// Scrolls to the message in which a search has found something.
import { atom, useAtom } from "jotai";
import { type RefObject, useEffect, useEffectEvent } from "react";
import { showFoundWords } from "../../rendering/list/found-words.ts";
import type { MessageList } from "../../rendering/list/message-list-scroller.tsx";
import { findDrawnMessage } from "../../rendering/list/visible-messages.ts";
import type { AgentTurn } from "../messages/agent-turn.ts";
import { getMessageKey } from "../messages/row-keys.ts";
import type { ListedTurns } from "./turn-list-view.ts";

/** The place to show, until it was shown: later the session opens where it was left. */
export const foundPlaceAtom = atom<{ sessionId: string; messageId: string; words: string } | null>(null);

/** How long to wait for the message, because a long session takes time to load and render. */
const PATIENCE_MS = 10_000;

export function useFoundPlace(sessionId: string, list: RefObject<MessageList | null>, turns: ListedTurns): void {
  const [place, setPlace] = useAtom(foundPlaceAtom);
  const findRow = useEffectEvent((messageId: string) => {
    const holds = (turn: AgentTurn) =>
      turn.type === "assistant-turn" && turn.assistantMessages.some(({ uuid }) => uuid === messageId);
    const turn = [...turns.settled, ...turns.live].find(holds);
    return turn ? getMessageKey(turn) : messageId;
  });
  useEffect(() => {
    if (place?.sessionId !== sessionId) return;
    const lastTry = performance.now() + PATIENCE_MS;
    let timer = 0;
    const show = () => {
      const root = list.current?.scrollRef.current;
      const row = findRow(place.messageId);
      if (list.current && root && findDrawnMessage(root, row)) {
        showFoundWords(list.current, row, place.words);
        setPlace(null);
      } else if (performance.now() < lastTry) timer = window.setTimeout(show, 50);
      else setPlace(null);
    };
    timer = window.setTimeout(show);
    return () => clearTimeout(timer);
  }, [place, setPlace, sessionId, list]);
}
