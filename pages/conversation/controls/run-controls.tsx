// The buttons at the end of the composer, which send the message or control the current run.
import { useAtomValue, useStore } from "jotai";
import type { Store } from "jotai/vanilla";
import { ArrowUp, Pause, Play, Square } from "lucide-react";
import type { MouseEvent } from "react";
import { uiCopy } from "../../rules/ui-copy.ts";
import { agentDraftAtomFamily } from "../../state/composer.ts";
import { sessionRunningAtomFamily } from "../../state/runs.ts";
import { Button } from "../../ui/button.tsx";
import { Tooltip } from "../../ui/tooltip.tsx";
import { formatShortcutKeys } from "../../window/key-combos.ts";
import { getShortcutCombo } from "../../window/shortcut-registry.ts";
import { getComposerInput } from "../composer/composer-input.ts";
import { canSendAtomFamily } from "../sending/can-send.ts";
import { sendComposerMessage } from "../sending/send-message.ts";
import { sessionAtomFamily } from "../session.ts";
import { isRunControlPendingAtomFamily, pauseSessionRun, resumeSessionRun } from "./pause-run.ts";
import { stopSessionRun } from "./stop-run.ts";

export function RunControls({ sessionId }: { sessionId: string }) {
  const { running } = useAtomValue(sessionRunningAtomFamily(sessionId));
  const { isInterrupted } = useAtomValue(sessionAtomFamily(sessionId));
  const hasDraft = useAtomValue(agentDraftAtomFamily(sessionId)).trim() !== "";
  if (running) {
    return (
      <>
        {hasDraft && <SendButton sessionId={sessionId} />}
        <PauseButton sessionId={sessionId} tooltip="暂停任务" />
        <CancelButton sessionId={sessionId} />
      </>
    );
  }
  if (isInterrupted) {
    return (
      <>
        <ResumeButton sessionId={sessionId} />
        <CancelButton sessionId={sessionId} />
      </>
    );
  }
  return <SendButton sessionId={sessionId} />;
}

export function PauseButton({ sessionId, tooltip }: { sessionId: string; tooltip: string }) {
  const pressing = usePressing(sessionId);
  const isPending = useAtomValue(isRunControlPendingAtomFamily(sessionId));
  return (
    <Tooltip content={tooltip}>
      <Button
        variant="outline"
        size="icon"
        aria-label="暂停任务"
        disabled={isPending}
        onClick={pressing(pauseSessionRun)}
      >
        <Pause />
      </Button>
    </Tooltip>
  );
}

export function ResumeButton({ sessionId }: { sessionId: string }) {
  const pressing = usePressing(sessionId);
  const isPending = useAtomValue(isRunControlPendingAtomFamily(sessionId));
  return (
    <Button disabled={isPending} onClick={pressing(resumeSessionRun)}>
      <Play />
      <span className="@min-xs:@max-sm:sr-only">继续任务</span>
    </Button>
  );
}

export function SendButton({ sessionId }: { sessionId: string }) {
  const pressing = usePressing(sessionId);
  const canSend = useAtomValue(canSendAtomFamily(sessionId));
  const toSpecialist = useAtomValue(agentDraftAtomFamily(sessionId)).includes("&agent:");
  const label = toSpecialist ? "交给专员" : uiCopy.handTaskOver;
  return (
    <Tooltip content={label}>
      <Button
        size="icon"
        aria-label={label}
        data-companion="send"
        disabled={!canSend}
        onClick={pressing(sendComposerMessage)}
      >
        <ArrowUp />
      </Button>
    </Tooltip>
  );
}

export function CancelButton({ sessionId }: { sessionId: string }) {
  const pressing = usePressing(sessionId);
  const keys = getShortcutCombo("stop-generation");
  return (
    <Tooltip content={`取消任务 (${keys ? formatShortcutKeys(keys) : ""})`}>
      <Button variant="outline" size="icon" aria-label="取消任务" onClick={pressing(stopSessionRun)}>
        <Square className="fill-current" />
      </Button>
    </Tooltip>
  );
}

/**
 * The buttons change when a run starts or ends. So a click moves the focus to the text field, and the second click of a
 * double click is ignored, because it could hit another button.
 */
function usePressing(sessionId: string) {
  const store = useStore();
  return (act: (store: Store, sessionId: string) => Promise<void>) => (event: MouseEvent) => {
    if (event.detail > 1) return;
    void act(store, sessionId);
    getComposerInput(sessionId)?.focus();
  };
}
