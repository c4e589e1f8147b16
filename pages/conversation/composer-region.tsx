import { useAtomValue } from "jotai";
import { queuedMessagesAtomFamily } from "../state/composer.ts";
import { pendingAskUserRequestsAtom, pendingPlanApprovalsAtom } from "../state/requests.ts";
import { sessionRunningAtomFamily } from "../state/runs.ts";
import { Composer } from "./composer/composer.tsx";
import { ContentPolicyNotice } from "./content-review/content-policy-notice.tsx";
import { CancelButton, RunControls } from "./controls/run-controls.tsx";
import { BackgroundTaskControls } from "./delegation/background-task-controls.tsx";
import { SessionMediaHistory } from "./session-media-history.tsx";

/**
 * While the agent asks a question or waits for a plan to be approved, the composer is hidden. Only the button that
 * stops the run is left.
 */
export function ComposerRegion({ sessionId }: { sessionId: string }) {
  const isQuestionOpen = useAtomValue(pendingAskUserRequestsAtom).has(sessionId);
  const isPlanOpen = useAtomValue(pendingPlanApprovalsAtom).has(sessionId);
  const isWaiting = isQuestionOpen || isPlanOpen;
  return (
    <>
      <Progress sessionId={sessionId} isWaiting={isWaiting} />
      {isWaiting ? (
        <div className="flex justify-end px-6 pb-corner">
          <CancelButton sessionId={sessionId} />
        </div>
      ) : (
        <Composer
          sessionId={sessionId}
          runControls={
            <BackgroundTaskControls sessionId={sessionId}>
              <RunControls sessionId={sessionId} />
            </BackgroundTaskControls>
          }
          notice={<ContentPolicyNotice sessionId={sessionId} />}
        >
          <SessionMediaHistory sessionId={sessionId} />
        </Composer>
      )}
    </>
  );
}

/**
 * Tells a screen reader what has become of a message or an answer that was sent. It stays when the composer is hidden,
 * because some only read what changes in an element that was already there.
 */
function Progress({ sessionId, isWaiting }: { sessionId: string; isWaiting: boolean }) {
  const { running } = useAtomValue(sessionRunningAtomFamily(sessionId));
  const { length } = useAtomValue(queuedMessagesAtomFamily(sessionId));
  // In two elements, because all of a status is read whenever a part of it changes.
  return (
    <div className="relative">
      <div className="sr-only">
        <p role="status">{running && !isWaiting && "工作进行中"}</p>
        <p role="status">{length > 0 && `队列里有 ${length} 条消息`}</p>
      </div>
    </div>
  );
}
