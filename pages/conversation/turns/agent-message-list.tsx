// The transcript of a work: every turn is drawn, the newest text stays in sight, and whoever reads further up stays there.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { useAtomValue, useStore } from "jotai";
import { memo, useEffect, useMemo, useRef } from "react";
import { BasePathsProvider } from "../../rendering/chips/base-paths.tsx";
import {
  MessageListContent,
  MessageListScroller,
  ScrollToBottomButton,
} from "../../rendering/list/message-list-scroller.tsx";
import { MessageNavigationRail } from "../../rendering/list/message-navigation-rail.tsx";
import { ScrollPositionKeeper } from "../../rendering/list/scroll-position-keeper.ts";
import { MessageContent, MessageItem } from "../../rendering/parts/message-frame.tsx";
import { WelcomeEmptyState } from "../../rendering/parts/welcome-empty-state.tsx";
import { steadyAtom } from "../../shell/state/cells.ts";
import { setMapKey } from "../../shell/state/collections.ts";
import { sessionAgentMessagesAtomFamily, sessionMiniMapCacheAtom } from "../../shell/state/messages.ts";
import { sessionRuntimeAtomFamily, stoppedByUserAtom } from "../../shell/state/run-state.ts";
import { sessionFamily } from "../../shell/state/session-cells.ts";
import { userProfileAtom } from "../../shell/state/sessions.ts";
import { listBasePaths, workFoldersAtomFamily } from "../folders.ts";
import { sessionHistoryAtomFamily } from "../history.ts";
import { workAtomFamily } from "../work.ts";
import type { AgentTurn } from "./agent-turn.ts";
import { TurnHeader } from "./assistant-turn-card.tsx";
import { useMergedMessages } from "./merge-messages.ts";
import { MessageRow } from "./message-row.tsx";
import { ProcessExpansionProvider, useFreshExpansion } from "./process-expansion.ts";
import { type HistoryQuoteNavigation, type MessageList, useQuoteNavigation } from "./quote-navigation.ts";
import { RetryRecoveryNotice } from "./retry-notice.tsx";
import { getMessageKey } from "./row-keys.ts";
import { RunningTimer } from "./run-summary.tsx";
import { StickyUserBanner } from "./sticky-user-banner.tsx";
import { ToolReportsProvider, useToolReports } from "./tool-results.ts";
import { hasVisibleContent, useListedTurns, useTurnOutline } from "./turn-list-view.ts";

/** What the list shows of the run. Token counts change with every answer and are none of its business. */
const shownRunAtomFamily = sessionFamily((sessionId) =>
  steadyAtom(
    (get) => {
      const {
        running = false,
        startedAt,
        model,
        retrying,
        isCompacting,
        compactInFlight,
        contextCompaction,
      } = get(sessionRuntimeAtomFamily(sessionId)) ?? {};
      return {
        isRunning: running,
        startedAt,
        model,
        retrying,
        /** A compaction has a clock of its own. */
        isQuiet: isCompacting === true || (compactInFlight === true && contextCompaction !== undefined),
        isStopped: get(stoppedByUserAtom).has(sessionId),
      };
    },
    (a, b) => (Object.keys(a) as (keyof typeof a)[]).every((key) => Object.is(a[key], b[key])),
  ),
);

interface AgentMessageListProps {
  sessionId: string;
  quoteNavigation?: HistoryQuoteNavigation;
}

export const AgentMessageList = memo(({ sessionId, quoteNavigation }: AgentMessageListProps) => {
  const history = useAtomValue(sessionHistoryAtomFamily(sessionId));
  const live = useAtomValue(sessionAgentMessagesAtomFamily(sessionId));
  const run = useAtomValue(shownRunAtomFamily(sessionId));
  const { modelId } = useAtomValue(workAtomFamily(sessionId));
  const folders = useAtomValue(workFoldersAtomFamily(sessionId));
  const basePaths = useMemo(() => listBasePaths(folders), [folders]);
  const messages = useMergedMessages(history.messages, live);
  const reports = useToolReports(history.messages, live);
  const turns = useListedTurns({
    messages,
    liveMessages: live,
    modelId,
    isRunning: run.isRunning,
    startedAt: run.startedAt,
  });
  const { railItems, stickyMessages } = useTurnOutline(turns, run.isRunning, useAtomValue(userProfileAtom).avatar);
  useOutlineCache(sessionId, railItems, run.isRunning);
  useFreshExpansion(sessionId);
  const list = useRef<MessageList>(null);
  useQuoteNavigation(sessionId, quoteNavigation, list);

  const isEmpty = messages.length === 0 && !run.isRunning;
  return (
    <div data-agent-presentation="default" className="flex min-h-0 flex-1 flex-col">
      <BasePathsProvider basePaths={basePaths}>
        <ToolReportsProvider value={reports}>
          <ProcessExpansionProvider value={sessionId}>
            <MessageListScroller
              contextRef={list}
              resize="instant"
              className={history.isLoaded ? undefined : "opacity-0"}
            >
              <ScrollPositionKeeper id={sessionId} ready={history.isLoaded} />
              <MessageListContent className="min-h-full gap-8 px-6 pt-12 pb-8">
                {isEmpty ? (
                  <WelcomeEmptyState />
                ) : (
                  <>
                    <TurnRows
                      turns={turns.settled}
                      firstNumber={0}
                      isStopped={run.isStopped && turns.live.length === 0}
                    />
                    {turns.live.length > 0 && (
                      <TurnRows
                        turns={turns.live}
                        firstNumber={countUserItems(turns.settled)}
                        isLive
                        startedAt={run.startedAt}
                        isQuiet={run.isQuiet}
                      />
                    )}
                    {!run.isQuiet && <RunState run={run} modelId={modelId} liveMessages={live} />}
                  </>
                )}
              </MessageListContent>
              <MessageNavigationRail key={sessionId} items={railItems} />
              {stickyMessages.length > 0 && <StickyUserBanner messages={stickyMessages} />}
              <ScrollToBottomButton />
            </MessageListScroller>
          </ProcessExpansionProvider>
        </ToolReportsProvider>
      </BasePathsProvider>
    </div>
  );
});

/** For the hover preview in the work list. */
function useOutlineCache(sessionId: string, items: ReturnType<typeof useTurnOutline>["railItems"], isRunning: boolean) {
  const store = useStore();
  useEffect(() => {
    if (!isRunning && items.length > 0) store.set(sessionMiniMapCacheAtom, (all) => setMapKey(all, sessionId, items));
  }, [store, sessionId, items, isRunning]);
}

const countUserItems = (turns: AgentTurn[]) => turns.filter((turn) => turn.type === "user").length;

interface TurnRowsProps {
  turns: AgentTurn[];
  /** How many messages of the person stand before these turns. */
  firstNumber: number;
  isLive?: boolean;
  startedAt?: number;
  isQuiet?: boolean;
  isStopped?: boolean;
}

/** Two of them make the list, so that finished turns are left alone while a run writes. */
const TurnRows = memo((props: TurnRowsProps) => {
  const { turns, firstNumber, isLive = false, startedAt, isQuiet = false, isStopped = false } = props;
  const timer = useMemo(() => ({ startedAt }), [startedAt]);
  const lastAnswer = turns.findLast((turn) => turn.type === "assistant-turn");
  let number = firstNumber;
  return turns.map((turn) => {
    if (turn.type === "user") number++;
    return (
      <MessageRow
        key={getMessageKey(turn)}
        turn={turn}
        turnNumber={Math.max(1, number)}
        isLive={isLive}
        timer={isLive && !isQuiet && turn === lastAnswer ? timer : undefined}
        isStopped={isStopped && turn === lastAnswer}
      />
    );
  });
});

interface RunStateProps {
  run: {
    isRunning: boolean;
    startedAt?: number;
    model?: string;
    retrying?: Parameters<typeof RetryRecoveryNotice>[0]["retrying"];
  };
  modelId?: string;
  liveMessages: SDKMessage[];
}

/** Stands for the agent until its first word is there. Later it only says when a step takes long. */
function RunState({ run, modelId, liveMessages }: RunStateProps) {
  const { isRunning, startedAt, retrying } = run;
  const ofRun = liveMessages.filter(
    (message) => !isRunning || startedAt === undefined || message._velmoraLiveRunStartedAt === startedAt,
  );
  const notice = retrying && <RetryRecoveryNotice retrying={retrying} />;
  if (ofRun.some(hasVisibleContent)) return notice && <MessageContent>{notice}</MessageContent>;
  if (!isRunning && !retrying) return null;
  return (
    <MessageItem from="assistant">
      <TurnHeader turn={{ model: run.model ?? modelId, createdAt: startedAt }} />
      <MessageContent>
        {notice}
        {isRunning && <RunningTimer startedAt={startedAt} />}
      </MessageContent>
    </MessageItem>
  );
}
