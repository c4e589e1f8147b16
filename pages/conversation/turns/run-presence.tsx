// What the message list shows about a run, apart from its messages.
import { useAtomValue } from "jotai";
import { useMemo } from "react";
import { MessageContent, MessageItem } from "../../rendering/parts/message-frame.tsx";
import { sessionAgentMessagesAtomFamily } from "../../state/messages.ts";
import { modelChannelsAtom } from "../../state/models.ts";
import { sessionHistoryAtomFamily } from "../history.ts";
import { groupMessagesIntoTurns } from "../messages/agent-turn.ts";
import { collectTaskSubjects, collectTurnTaskActivities } from "../messages/task-list.ts";
import { deriveCompactionProgress, deriveImageProgress } from "../results/compaction-progress.ts";
import { ProgressPill } from "../results/progress-pill.tsx";
import { sessionAtomFamily } from "../session.ts";
import { RetryRecoveryNotice } from "./failure/retry-notice.tsx";
import { RunningTimer } from "./run-summary.tsx";
import { shownRunAtomFamily } from "./shown-run.ts";
import { TurnHeader } from "./turn-header.tsx";
import { hasVisibleContent } from "./turn-list-view.ts";

interface RunPlaceholderProps {
  sessionId: string;
  /** Whether the answer of this run is in the list. */
  hasAnswer: boolean;
  /** Whether the run will go on with the last answer, as after a pause or a failure. */
  goesOn: boolean;
  /** When the person has said something that isn't answered yet. It may be later than the run's start. */
  askedAt?: number;
}

/** Shown until the agent has written something. After that, only a notice is shown if a step takes long. */
export function RunPlaceholder({ sessionId, hasAnswer, goesOn, askedAt }: RunPlaceholderProps) {
  const { isRunning, isQuiet, startedAt, model, retrying, awaitedFolder } = useAtomValue(shownRunAtomFamily(sessionId));
  const { modelId } = useAtomValue(sessionAtomFamily(sessionId));
  const isOffered = useAtomValue(modelChannelsAtom).some(({ models }) => models.some(({ id }) => id === model));
  const live = useAtomValue(sessionAgentMessagesAtomFamily(sessionId));
  const hasSpoken = hasAnswer || (!isRunning && live.some(hasVisibleContent));
  if (isQuiet || (!isRunning && !retrying)) return null;
  const notice =
    isRunning && awaitedFolder ? (
      <p role="status" className="select-text break-words text-ink-soft text-sm leading-6">
        正在等共享文件夹或磁盘响应：{awaitedFolder}
      </p>
    ) : (
      retrying && <RetryRecoveryNotice retrying={retrying} />
    );
  if (hasSpoken) return notice && <MessageContent>{notice}</MessageContent>;
  const content = (
    <MessageContent>
      {notice}
      {isRunning && <RunningTimer sessionId={sessionId} />}
    </MessageContent>
  );
  if (goesOn) return content;
  return (
    <MessageItem from="assistant">
      {/* If the service has dropped the chosen model, the core goes on with another one. */}
      <TurnHeader model={isOffered ? model : modelId} createdAt={startedAt && Math.max(startedAt, askedAt ?? 0)} />
      {content}
    </MessageItem>
  );
}

/** The agent's own tasks, and the progress of compactions and the like. */
export function RunProgress({ sessionId }: { sessionId: string }) {
  const live = useAtomValue(sessionAgentMessagesAtomFamily(sessionId));
  const { isRunning, startedAt, isCompacting, contextCompaction } = useAtomValue(shownRunAtomFamily(sessionId));
  const activities = useMemo(
    () =>
      groupMessagesIntoTurns(live.filter((message) => isOfRun(message, startedAt))).flatMap((turn) =>
        turn.type === "assistant-turn" ? collectTurnTaskActivities(turn) : [],
      ),
    [live, startedAt],
  );
  const { messages } = useAtomValue(sessionHistoryAtomFamily(sessionId));
  const hasTasks = activities.length > 0;
  const subjects = useMemo(() => (hasTasks ? collectTaskSubjects(messages) : undefined), [hasTasks, messages]);
  const progress =
    deriveCompactionProgress(live, { isCompacting, contextCompaction }) ?? deriveImageProgress(live, startedAt);
  return <ProgressPill activities={activities} subjects={subjects} isStreaming={isRunning} progress={progress} />;
}

function isOfRun({ _velmoraLiveRunStartedAt: run }: { _velmoraLiveRunStartedAt?: number }, startedAt?: number) {
  return startedAt === undefined || run === undefined || run === startedAt;
}
