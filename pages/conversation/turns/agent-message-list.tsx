// The transcript of a work: every turn is drawn, the newest text stays in sight, and whoever reads further up stays there.
import { useAtomValue, useStore } from "jotai";
import {
  type ComponentProps,
  memo,
  type ReactElement,
  type Ref,
  type RefObject,
  useDeferredValue,
  useEffect,
  useImperativeHandle,
  useMemo,
  useRef,
} from "react";
import { flushSync } from "react-dom";
import { BasePathsProvider } from "../../rendering/chips/base-paths.tsx";
import { useGradually } from "../../rendering/list/gradually.ts";
import { MessageListContent, MessageListScroller } from "../../rendering/list/message-list-scroller.tsx";
import { MessageNavigationRail } from "../../rendering/list/message-navigation-rail.tsx";
import { chunkOfRow, inChunks } from "../../rendering/list/row-chunks.tsx";
import { getRememberedMessage, ScrollPositionKeeper } from "../../rendering/list/scroll-position-keeper.ts";
import type { DrawMessage } from "../../rendering/list/visible-messages.ts";
import { WelcomeEmptyState } from "../../rendering/parts/welcome-empty-state.tsx";
import type { SessionOutlineItem } from "../../shell/rules/session-outline.ts";
import { sameList, setMapKey } from "../../shell/state/collections.ts";
import { sessionAgentMessagesAtomFamily, sessionMiniMapCacheAtom } from "../../shell/state/messages.ts";
import { userProfileAtom } from "../../shell/state/sessions.ts";
import { HistorySelectionActions } from "../composer/quotes/history-selection-actions.tsx";
import { listBasePaths, workFoldersAtomFamily } from "../folders.ts";
import { sessionHistoryAtomFamily, spokenCountsAtom } from "../history.ts";
import { useMissingFiles } from "../results/turn-artifacts.ts";
import { workAtomFamily } from "../work.ts";
import { isWorkBusyAtomFamily, WorkBusyContext } from "../work-busy.ts";
import type { AgentTurn } from "./agent-turn.ts";
import { useMergedMessages } from "./merge-messages.ts";
import { MessageRow } from "./message-row.tsx";
import { ProcessExpansionProvider, useFreshExpansion } from "./process-expansion.ts";
import { type MessageList, useQuoteNavigation } from "./quote-navigation.ts";
import { getMessageKey } from "./row-keys.ts";
import { RunPlaceholder, RunProgress } from "./run-presence.tsx";
import { type ShownRun, shownRunAtomFamily } from "./shown-run.ts";
import { StickyUserBanner } from "./sticky-user-banner.tsx";
import { ToolReportsProvider, useToolReports } from "./tool-results.ts";
import { type ListedTurns, useListedTurns, useTurnOutline } from "./turn-list-view.ts";

export const AgentMessageList = memo(({ sessionId }: { sessionId: string }) => {
  const { messages: stored, isLoaded } = useAtomValue(sessionHistoryAtomFamily(sessionId));
  const live = useAtomValue(sessionAgentMessagesAtomFamily(sessionId));
  const run = useAtomValue(shownRunAtomFamily(sessionId));
  const { isRunning, startedAt } = run;
  const { modelId } = useAtomValue(workAtomFamily(sessionId));
  const folders = useAtomValue(workFoldersAtomFamily(sessionId));
  const isBusy = useDeferredValue(useAtomValue(isWorkBusyAtomFamily(sessionId)));
  const basePaths = useMemo(() => listBasePaths(folders), [folders]);
  const messages = useMergedMessages(stored, live);
  const reports = useToolReports(stored, live);
  const turns = useListedTurns({ messages, liveMessages: live, modelId, isRunning, startedAt });
  const { railItems, stickyMessages } = useTurnOutline(turns, isRunning, useAtomValue(userProfileAtom).avatar);
  const list = useRef<MessageList>(null);
  const drawMessage = useRef<DrawMessage>(null);
  useQuoteNavigation(sessionId, list, drawMessage);
  useGoToOwnMessage(sessionId, list);
  useOutlineCache(sessionId, railItems, isRunning);
  useFreshExpansion(sessionId);
  useMissingFiles(sessionId);

  return (
    <div data-agent-presentation="default" className="flex min-h-0 flex-1 flex-col">
      <BasePathsProvider basePaths={basePaths}>
        <ToolReportsProvider value={reports}>
          <ProcessExpansionProvider value={sessionId}>
            <WorkBusyContext value={isBusy}>
              <MessageListScroller contextRef={list} resize="instant" className={isLoaded ? undefined : "opacity-0"}>
                <MessageListContent className="px-8 pt-6 pb-8">
                  {isLoaded && (
                    <TurnRows key={sessionId} sessionId={sessionId} turns={turns} run={run} drawMessage={drawMessage} />
                  )}
                  <RunPlaceholder sessionId={sessionId} />
                </MessageListContent>
                {messages.length === 0 && !isRunning && (
                  <div className="absolute inset-0 grid place-items-center">
                    <WelcomeEmptyState />
                  </div>
                )}
                <ScrollPositionKeeper id={sessionId} ready={isLoaded} />
                <MessageNavigationRail key={sessionId} items={railItems} drawMessage={drawMessage} />
                {stickyMessages.length > 0 && <StickyUserBanner messages={stickyMessages} />}
                <RunProgress key={`${sessionId}:progress`} sessionId={sessionId} />
                <HistorySelectionActions key={`${sessionId}:selection`} sessionId={sessionId} />
              </MessageListScroller>
            </WorkBusyContext>
          </ProcessExpansionProvider>
        </ToolReportsProvider>
      </BasePathsProvider>
    </div>
  );
});

/** Whoever says something wants to see what comes of it. */
function useGoToOwnMessage(sessionId: string, list: RefObject<MessageList | null>): void {
  const count = useAtomValue(spokenCountsAtom).get(sessionId) ?? 0;
  const seen = useRef(count);
  useEffect(() => {
    if (count === seen.current) return;
    seen.current = count;
    void list.current?.scrollToBottom("instant");
  }, [count, list]);
}

/** For the hover preview in the work list. */
function useOutlineCache(sessionId: string, items: SessionOutlineItem[], isRunning: boolean): void {
  const store = useStore();
  useEffect(() => {
    if (!isRunning && items.length > 0) store.set(sessionMiniMapCacheAtom, (all) => setMapKey(all, sessionId, items));
  }, [store, sessionId, items, isRunning]);
}

interface TurnRowsProps {
  sessionId: string;
  turns: ListedTurns;
  run: ShownRun;
  /** Gets a function that draws a message at once which has not been drawn yet. */
  drawMessage: Ref<DrawMessage>;
}

/** One list: a turn that ends moves from the live ones to the settled ones, and must stay the same row there. */
function TurnRows({ sessionId, turns: { settled, live }, run, drawMessage }: TurnRowsProps) {
  const { isRunning, isQuiet, isStopped, startedAt } = run;
  const turns = [...settled, ...live];
  const stopped = isStopped && !isRunning ? lastAnswer(settled) : undefined;
  const growing = lastAnswer(live);
  const timer = useMemo(() => (isQuiet ? undefined : { startedAt }), [isQuiet, startedAt]);
  const rows = numberTurns(turns).map(([turn, turnNumber], index) =>
    drawRow({
      turn,
      turnNumber,
      isLive: index >= settled.length,
      isStopped: turn === stopped,
      isLatest: turn === turns.at(-1),
      timer: turn === growing ? timer : undefined,
    }),
  );
  const findChunk = (id: string | undefined) => {
    const place = id ? turns.findIndex((turn) => getMessageKey(turn) === id) : -1;
    return place < 0 ? undefined : chunkOfRow(place);
  };
  const [chunks, drawChunk] = useGradually(inChunks(rows), () => findChunk(getRememberedMessage(sessionId)));
  useImperativeHandle(drawMessage, () => (id) => {
    const chunk = findChunk(id);
    if (chunk !== undefined) flushSync(() => drawChunk(chunk));
  });
  return chunks;
}

type Row = ReactElement<ComponentProps<typeof MessageRow>>;
const drawnRows = new WeakMap<AgentTurn, Row>();

/** A row that says the same stays the same object, so that nothing looks at those that have long been there. */
function drawRow(props: Row["props"]): Row {
  const drawn = drawnRows.get(props.turn);
  if (drawn && sameList(Object.values(drawn.props), Object.values(props))) return drawn;
  const row = <MessageRow key={getMessageKey(props.turn)} {...props} />;
  drawnRows.set(props.turn, row);
  return row;
}

const lastAnswer = (turns: AgentTurn[]) => turns.findLast((turn) => turn.type === "assistant-turn");

/** Each message of the person begins the next turn; what stands before the first one belongs to it. */
function numberTurns(turns: AgentTurn[]): [turn: AgentTurn, number: number][] {
  let number = 0;
  return turns.map((turn) => {
    if (turn.type === "user") number++;
    return [turn, Math.max(1, number)];
  });
}
