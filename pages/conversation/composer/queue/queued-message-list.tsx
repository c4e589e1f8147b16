// The messages that wait until the current run is over. They are shown above the composer's text, and can be reordered
// by dragging.
import { type MentionReference, splitMentionSegments } from "@velmora/shared/utils/mention-tokens.ts";
import { useAtomValue } from "jotai";
import { FileText, GripVertical, Quote, SendHorizontal, Trash2, Undo2 } from "lucide-react";
import { type DragEvent, Fragment, type ReactNode, useState } from "react";
import { ChipFace, MENTION_LOOKS } from "../../../rendering/chips/mention-chip.tsx";
import type { QueuedMessage } from "../../../rules/queued-message.ts";
import { sessionsByIdAtom } from "../../../state/sessions.ts";
import { Button } from "../../../ui/button.tsx";
import { classNames } from "../../../ui/class-names.ts";
import { SINGLE_CLICKS } from "../../../ui/single-clicks.ts";
import { Tooltip } from "../../../ui/tooltip.tsx";
import { labelQuoteTokens } from "./quote-labels.ts";

/** Finds the list's element. */
export const QUEUE = "[data-message-queue]";

type Placement = "before" | "after";

interface QueuedMessageListProps {
  items: readonly QueuedMessage[];
  canSendNow: boolean;
  interruptsCurrentTurn: boolean;
  /** The messages wait for a run that the person has to have go on. */
  isPaused?: boolean;
  onSendNow(id: string): void;
  onRecall(id: string): void;
  onRemove(id: string): void;
  onMove(sourceId: string, targetId: string, placement: Placement): void;
}

export function QueuedMessageList({ items, isPaused = false, onMove, ...actions }: QueuedMessageListProps) {
  const [draggedId, setDraggedId] = useState<string | null>(null);
  const [target, setTarget] = useState<{ id: string; placement: Placement } | null>(null);
  if (items.length === 0) return null;

  const stop = (event: DragEvent) => event.stopPropagation();
  const end = () => {
    setDraggedId(null);
    setTarget(null);
  };
  const rowEvents = (id: string) => ({
    onDragStart: (event: DragEvent) => {
      setDraggedId(id);
      event.dataTransfer.effectAllowed = "move";
      event.dataTransfer.setData("text/plain", id);
    },
    onDragOver: (event: DragEvent) => {
      if (!draggedId || draggedId === id) return;
      event.preventDefault();
      const { top, height } = event.currentTarget.getBoundingClientRect();
      setTarget({ id, placement: event.clientY < top + height / 2 ? "before" : "after" });
    },
    onDrop: (event: DragEvent) => {
      event.preventDefault();
      if (draggedId && target && draggedId !== id) onMove(draggedId, id, target.placement);
      end();
    },
    onDragEnd: end,
  });
  return (
    <section
      data-message-queue
      aria-label="队列"
      className="border-line border-b px-2 pt-2 pb-1.5"
      onDragEnter={stop}
      onDragOver={stop}
      onDragLeave={stop}
      onDrop={stop}
    >
      <p className="px-2 pb-1 text-ink-soft text-xs">
        队列 {items.length}
        {describeWait(items, isPaused)}
      </p>
      <ul {...SINGLE_CLICKS} className="max-h-52 overflow-y-auto">
        {items.map((message, index) => (
          <li
            key={message.id}
            draggable
            {...rowEvents(message.id)}
            className={classNames(
              "group/queued relative flex items-start gap-1.5 rounded-md py-1 pr-1 pl-0.5 text-sm",
              index === 0 && "bg-accent/6",
              message.id === draggedId && "opacity-40",
              message.id === target?.id && DROP_LINE[target.placement],
            )}
          >
            <GripVertical aria-hidden className="mt-1.75 size-3.5 shrink-0 cursor-grab text-ink-soft/60" />
            <MessageText message={message} />
            <RowButtons id={message.id} {...actions} />
          </li>
        ))}
      </ul>
    </section>
  );
}

function describeWait(items: readonly QueuedMessage[], isPaused: boolean): string | undefined {
  if (isPaused) return " · 任务暂停了，继续并做完以后再发";
  const held = items.filter(({ isHeld }) => isHeld);
  if (held.length === 0) return undefined;
  return held.every(({ isStale }) => isStale)
    ? " · 在等你：点“立即发送”才会发"
    : " · 在等你：点“立即发送”，或继续这项工作";
}

const DROP_LINE = {
  before: "before:absolute before:inset-x-1 before:-top-px before:h-0.5 before:rounded before:bg-accent",
  after: "after:absolute after:inset-x-1 after:-bottom-px after:h-0.5 after:rounded after:bg-accent",
};

function MessageText({ message }: { message: QueuedMessage }) {
  const { text, quotedSelection: quote, attachments = [] } = message;
  const sessions = useAtomValue(sessionsByIdAtom);
  const parts = splitMentionSegments(labelQuoteTokens(text));
  const nameOf = ({ id, label }: MentionReference) => sessions.get(id)?.title ?? label;
  return (
    <div className="min-w-0 grow py-1">
      {quote && <Detail icon={<Quote />}>{`引用：${quote.sourceLabel ?? quote.filePath}`}</Detail>}
      {attachments.length > 0 && (
        <Detail icon={<FileText />}>
          {attachments.length === 1 ? attachments[0]!.filename : `${attachments.length} 个附件`}
        </Detail>
      )}
      <p className="line-clamp-2 break-words">
        {text === "" && <span className="text-ink-soft">仅附件</span>}
        {parts.map((part, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a text stay in order
          <Fragment key={index}>
            {part.type === "text" ? (
              part.value
            ) : (
              <ChipFace {...MENTION_LOOKS[part.referenceType]} text={nameOf(part)} title={nameOf(part)} />
            )}
          </Fragment>
        ))}
      </p>
    </div>
  );
}

function Detail({ icon, children }: { icon: ReactNode; children: string }) {
  return (
    <p className="flex items-center gap-1 text-ink-soft text-xs [&>svg]:size-3 [&>svg]:shrink-0">
      {icon}
      <span className="truncate">{children}</span>
    </p>
  );
}

type RowButtonsProps = Omit<QueuedMessageListProps, "items" | "isPaused" | "onMove"> & { id: string };

function RowButtons({ id, canSendNow, interruptsCurrentTurn, onSendNow, onRecall, onRemove }: RowButtonsProps) {
  const sendLabel = interruptsCurrentTurn ? "立即发送（打断当前执行）" : "立即发送";
  return (
    <div className="flex shrink-0">
      <RowButton label={sendLabel} icon={<SendHorizontal />} disabled={!canSendNow} onClick={() => onSendNow(id)} />
      <RowButton label="撤回到输入框" icon={<Undo2 />} onClick={() => onRecall(id)} />
      <RowButton label="移除这条消息" icon={<Trash2 />} className="hover:text-danger" onClick={() => onRemove(id)} />
    </div>
  );
}

interface RowButtonProps {
  label: string;
  icon: ReactNode;
  disabled?: boolean;
  className?: string;
  onClick(): void;
}

function RowButton({ label, icon, ...props }: RowButtonProps) {
  return (
    <Tooltip content={label}>
      <Button variant="ghost" size="icon-sm" aria-label={label} {...props}>
        {icon}
      </Button>
    </Tooltip>
  );
}
