import { useAtomValue, useSetAtom, useStore } from "jotai";
import { ArrowUp, Square } from "lucide-react";
import type { KeyboardEvent } from "react";
import { removeMapKey, setMapKey } from "../shell/state/collections.ts";
import { agentDraftAtomFamily, agentDraftsAtom } from "../shell/state/composer.ts";
import { sessionRunningAtomFamily } from "../shell/state/run-state.ts";
import { Button } from "../ui/button.tsx";
import { TextArea } from "../ui/text-field.tsx";
import { stopSessionRun } from "./controls/stop-run.ts";
import { sendComposerMessage } from "./sending/send-message.ts";

/** Where the person writes, and starts or stops the work. */
export function ComposerRegion({ sessionId }: { sessionId: string }) {
  const store = useStore();
  const draft = useAtomValue(agentDraftAtomFamily(sessionId));
  const setDrafts = useSetAtom(agentDraftsAtom);
  const { running } = useAtomValue(sessionRunningAtomFamily(sessionId));
  const send = () => void sendComposerMessage(store, sessionId);
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    send();
  };
  return (
    <div data-input-mode="agent" className="relative px-6 pb-6">
      <TextArea
        aria-label="交代工作"
        placeholder="想做什么，直接说。"
        className="min-h-24 resize-none rounded-lg p-4 pr-14"
        autoFocus
        value={draft}
        onChange={({ target }) =>
          setDrafts((drafts) =>
            target.value ? setMapKey(drafts, sessionId, target.value) : removeMapKey(drafts, sessionId),
          )
        }
        onKeyDown={onKeyDown}
      />
      <div className="absolute right-9 bottom-9.5">
        {running ? (
          <Button size="icon-sm" aria-label="取消任务" onClick={() => void stopSessionRun(store, sessionId)}>
            <Square />
          </Button>
        ) : (
          <Button size="icon-sm" aria-label="交代工作" disabled={!draft.trim()} onClick={send}>
            <ArrowUp />
          </Button>
        )}
      </div>
    </div>
  );
}
