import { useAtomValue, useStore } from "jotai";
import { useEffect } from "react";
import { sessionAgentMessagesAtomFamily } from "../shell/state/messages.ts";
import { sessionRunningAtomFamily, sessionSendCounterAtom } from "../shell/state/run-state.ts";
import { ComposerRegion } from "./composer-region.tsx";
import { loadSessionHistory, sessionHistoryAtomFamily } from "./history.ts";
import { useHandedOverMessage } from "./sending/use-handed-over-message.ts";
import { AgentMessageList } from "./turns/agent-message-list.tsx";
import { workAtomFamily } from "./work.ts";

/** A work as a conversation: what was said and done, and where the person goes on. */
export function AgentView({ sessionId }: { sessionId: string }) {
  const history = useAtomValue(sessionHistoryAtomFamily(sessionId));
  const live = useAtomValue(sessionAgentMessagesAtomFamily(sessionId));
  const { running } = useAtomValue(sessionRunningAtomFamily(sessionId));
  const { modelId } = useAtomValue(workAtomFamily(sessionId));
  useSessionHistory(sessionId);
  useHandedOverMessage(sessionId);
  return (
    <div className="mx-auto flex h-full max-w-[880px] flex-col">
      <AgentMessageList
        storedMessages={history.messages}
        liveMessages={live}
        isLoaded={history.isLoaded}
        isRunning={running}
        sessionModelId={modelId}
      />
      <ComposerRegion sessionId={sessionId} />
    </div>
  );
}

/** Reads the history when the work is shown, and after each run. */
function useSessionHistory(sessionId: string): void {
  const store = useStore();
  const version = useAtomValue(sessionSendCounterAtom).get(sessionId);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new version means new messages
  useEffect(() => void loadSessionHistory(store, sessionId), [store, sessionId, version]);
}
