import { useAtomValue } from "jotai";
import { pendingAskUserRequestsAtom, pendingPlanApprovalsAtom } from "../state/requests.ts";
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
  if (isQuestionOpen || isPlanOpen) {
    return (
      <div className="flex justify-end px-6 pb-corner">
        <CancelButton sessionId={sessionId} />
      </div>
    );
  }
  return (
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
  );
}
