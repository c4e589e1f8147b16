// The composer: the text field for messages to the agent, the attachments, and the settings for the next run.
import { useAtomValue, useStore } from "jotai";
import { type DragEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { type FileDragEntry, INSERT_FILE_MENTION_EVENT } from "../../rules/file-drag.ts";
import { SessionCostBadge } from "../../settings/account/session-cost-badge.tsx";
import { setMember } from "../../state/collections.ts";
import { queuedMessagesAtomFamily } from "../../state/composer.ts";
import { FOCUS_INPUT_EVENT } from "../../state/composer-focus.ts";
import { sessionRunningAtomFamily } from "../../state/runs.ts";
import { draftSessionIdsAtom } from "../../state/sessions.ts";
import { classNames } from "../../ui/class-names.ts";
import { useWindowEvent } from "../../ui/window-event.ts";
import { parseConversationTargetEvent } from "../conversation-target.ts";
import { isNewSessionAtomFamily } from "../new-session.ts";
import { readComposer } from "../sending/composer-content.ts";
import { moveQueuedMessage, recallQueuedMessage, removeQueuedMessage, sendQueuedMessageNow } from "../sending/queue.ts";
import { canSendNowAtomFamily } from "../sending/queue-upkeep.ts";
import { sessionAtomFamily } from "../session.ts";
import { AttachmentsPopover } from "./attachments/attachments-popover.tsx";
import { takeDrop } from "./attachments/drop.ts";
import { WorkspacePicker } from "./attachments/workspace-picker.tsx";
import { ComposerFooter } from "./composer-footer.tsx";
import { getComposerInput, returnFocusToComposer } from "./composer-input.ts";
import { ChooseModelNotice, SuggestedMessage } from "./composer-notices.tsx";
import { ComposerText } from "./composer-text.tsx";
import { ComposerTray, useTraySize } from "./composer-tray.tsx";
import { QUEUE, QueuedMessageList } from "./queue/queued-message-list.tsx";
import { ContextUsageMeter } from "./usage/context-usage-meter.tsx";

/** The line is as wide as the composer, but leaves space for the guide's button in the corner of the window. */
const LINE_BESIDE_GUIDE = [
  "fixed top-[anchor(--composer-line_top)] bottom-[anchor(--composer-line_bottom)] left-[anchor(--composer-line_left)]",
  "right-[max(anchor(--composer-line_right),var(--spacing-corner-side))] flex items-center justify-end gap-2 pb-4",
].join(" ");

interface ComposerProps {
  sessionId: string;
  /** The buttons that send the message and control the run. */
  runControls: ReactNode;
  /** A notice above the text. */
  notice?: ReactNode;
  /** Shown above the composer. */
  children?: ReactNode;
}

export function Composer({ sessionId, runControls, notice, children }: ComposerProps) {
  const store = useStore();
  const { isPlanning, record, channel } = useAtomValue(sessionAtomFamily(sessionId));
  const isNewSession = useAtomValue(isNewSessionAtomFamily(sessionId));
  const traySize = useTraySize(sessionId);
  const hasTray = traySize > 0;
  const [isListOpen, setIsListOpen] = useState(false);
  const drop = useDrop((data) => takeDrop(store, sessionId, data));
  useUnsentStaysReachable(sessionId);
  useFocusReturns(traySize);
  useWindowEvent(FOCUS_INPUT_EVENT, (event) => {
    if (parseConversationTargetEvent(event)?.kind !== "chat") getComposerInput(sessionId)?.focus();
  });
  useWindowEvent(INSERT_FILE_MENTION_EVENT, (event) =>
    getComposerInput(sessionId)?.insertFileMentions((event as CustomEvent<FileDragEntry[]>).detail ?? []),
  );
  const attachments = <AttachmentsPopover sessionId={sessionId} isOpen={isListOpen} onOpenChange={setIsListOpen} />;
  return (
    <div data-input-mode="agent" className="flex min-h-0 flex-col px-6 [anchor-scope:--composer-line]">
      {isNewSession && <WorkspacePicker sessionId={sessionId} />}
      {children}
      <div
        {...drop.events}
        className={classNames(
          "@container relative flex min-h-0 flex-col rounded-xl border border-line bg-raised shadow-xs transition-colors",
          "focus-within:border-ink-soft/50",
          drop.isOver && "border-accent bg-accent/6",
          isPlanning && !drop.isOver && "outline-2 outline-accent/45 outline-dashed",
        )}
      >
        <ChooseModelNotice sessionId={sessionId} />
        <Queue sessionId={sessionId} />
        <SuggestedMessage sessionId={sessionId} />
        {notice}
        {hasTray && <ComposerTray sessionId={sessionId} trigger={attachments} onOpenList={() => setIsListOpen(true)} />}
        <ComposerText sessionId={sessionId} />
        <ComposerFooter
          sessionId={sessionId}
          attachments={!hasTray && attachments}
          runControls={runControls}
          onOpenCommands={() => getComposerInput(sessionId)?.openCommandMenu()}
        />
      </div>
      <section
        aria-label="工作费用与上下文"
        className="h-corner shrink-0 whitespace-nowrap text-ink-soft text-xs [anchor-name:--composer-line]"
      >
        <div className={LINE_BESIDE_GUIDE}>
          {!isNewSession && record && channel?.officialCloud && (
            <SessionCostBadge key={sessionId + channel.id} sessionId={sessionId} />
          )}
          {!isNewSession && <ContextUsageMeter sessionId={sessionId} />}
        </div>
      </section>
    </div>
  );
}

function Queue({ sessionId }: { sessionId: string }) {
  const store = useStore();
  const items = useAtomValue(queuedMessagesAtomFamily(sessionId));
  const { isInterrupted } = useAtomValue(sessionAtomFamily(sessionId));
  const { running } = useAtomValue(sessionRunningAtomFamily(sessionId));
  useFocusReturns(items.length);
  return (
    <QueuedMessageList
      items={items}
      canSendNow={useAtomValue(canSendNowAtomFamily(sessionId))}
      interruptsCurrentTurn={running}
      isPaused={isInterrupted && !running}
      onSendNow={(id) => void sendQueuedMessageNow(store, sessionId, id)}
      onRecall={(id) => void recallQueuedMessage(store, sessionId, id)}
      onRemove={(id) => void removeQueuedMessage(store, sessionId, id)}
      onMove={(source, target, placement) => moveQueuedMessage(store, sessionId, source, target, placement)}
    />
  );
}

/**
 * Returns the focus to the text when the length of a list changes, because the focused entry may have been removed. It
 * waits for a moment, since the entry's neighbour has the focus after a deletion by keys.
 */
function useFocusReturns(listLength: number): void {
  const lastLength = useRef(listLength);
  useEffect(() => {
    if (lastLength.current !== listLength) queueMicrotask(returnFocusToComposer);
    lastLength.current = listLength;
  }, [listLength]);
}

/** Unused sessions aren't listed. If a session is left with text or attachments in its composer, this lists it. */
function useUnsentStaysReachable(sessionId: string): void {
  const store = useStore();
  useEffect(
    () => () => {
      const { text, attachments, quote } = readComposer(store, sessionId);
      if (text || attachments.length > 0 || quote) {
        store.set(draftSessionIdsAtom, (ids) => setMember(ids, sessionId, false));
      }
    },
    [store, sessionId],
  );
}

function useDrop(onDrop: (data: DataTransfer) => Promise<void>) {
  const [isOver, setIsOver] = useState(false);
  const stop = (event: DragEvent) => {
    event.preventDefault();
    event.stopPropagation();
  };
  return {
    isOver,
    events: {
      // The queue handles drags over itself, so there are no other events when a drag moves from the composer to the
      // queue.
      onDragEnterCapture: ({ target }: DragEvent) => {
        if ((target as Element).closest(QUEUE)) setIsOver(false);
      },
      onDragOver: (event: DragEvent) => {
        stop(event);
        setIsOver(true);
      },
      onDragLeave: (event: DragEvent) => {
        stop(event);
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setIsOver(false);
      },
      onDrop: (event: DragEvent) => {
        stop(event);
        setIsOver(false);
        void onDrop(event.dataTransfer);
      },
    },
  };
}
