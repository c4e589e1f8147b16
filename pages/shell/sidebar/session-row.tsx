import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { atom, useAtomValue } from "jotai";
import { ChevronRight, Ellipsis, Pin, Star } from "lucide-react";
import { memo, useMemo } from "react";
import { sidebarSectionAtom } from "../../state/navigation.ts";
import { sessionHoverPreviewAtom } from "../../state/preferences.ts";
import { sessionStatusMapAtom } from "../../state/runs.ts";
import { activeSessionIdAtom } from "../../state/tabs.ts";
import { Button } from "../../ui/button.tsx";
import { classNames } from "../../ui/class-names.ts";
import { StatusMark } from "../../ui/status-mark.tsx";

/** Null while another page or the scratch pad is shown. */
const shownSessionIdAtom = atom((get) => (get(sidebarSectionAtom) === "work" ? get(activeSessionIdAtom) : null));

interface SessionRowProps {
  session: AgentSessionMeta;
  isSubSession?: boolean;
  /** If greater than 0, the row can expand and collapse its sub-sessions. */
  childCount?: number;
  isOpen?: boolean;
  childrenId?: string;
  onToggle?: (id: string) => void;
  onSelect: (session: AgentSessionMeta) => void;
}

/** The row of a session. The menu belongs to the list, which finds the session by `data-session-id`. */
export const SessionRow = memo(function SessionRow(props: SessionRowProps) {
  const { session, isSubSession = false, childCount = 0, isOpen = false, childrenId, onToggle, onSelect } = props;
  const { id, title } = session;
  const isCurrent = useAtomValue(useMemo(() => atom((get) => get(shownSessionIdAtom) === id), [id]));
  const hasPreview = useAtomValue(sessionHoverPreviewAtom);
  return (
    <div
      data-session-id={id}
      data-active={isCurrent}
      data-sub-work={isSubSession || undefined}
      className={classNames(
        "group/row relative flex h-8 items-center rounded-md pr-1.5 hover:bg-hover data-[active=true]:bg-hover",
        "has-[[data-actions][aria-expanded=true]]:bg-hover",
      )}
    >
      {childCount > 0 ? (
        <button
          type="button"
          aria-expanded={isOpen}
          aria-controls={childrenId}
          aria-label={`${isOpen ? "收起" : "展开"}${title}的子工作`}
          title={`${isOpen ? "收起" : "展开"} ${childCount} 项子工作`}
          onClick={() => onToggle?.(id)}
          className="flex h-6 shrink-0 items-center rounded px-0.75 text-ink-soft hover:text-ink"
        >
          <ChevronRight className={classNames("size-3.5 transition-transform", isOpen && "rotate-90")} />
          <span className="text-xs tabular-nums">{childCount}</span>
        </button>
      ) : (
        <span className={classNames("shrink-0", isSubSession ? "w-11" : "w-5")} />
      )}
      <button
        type="button"
        aria-current={isCurrent || undefined}
        title={hasPreview ? undefined : title}
        onClick={() => onSelect(session)}
        className={classNames(
          "flex h-full min-w-0 flex-1 items-center gap-1.5 text-left focus-visible:outline-none",
          // The focus ring is around the whole row.
          "after:pointer-events-none after:absolute after:inset-0 after:rounded-md after:outline-accent after:-outline-offset-2",
          "focus-visible:not-data-pressed-focus:after:outline-2",
          // Shortens the title while the menu button is visible.
          "group-hover/row:pr-6 group-has-[[data-actions]:is(:focus-visible,[aria-expanded=true])]/row:pr-6",
        )}
      >
        <SessionStatusMark session={session} />
        <span className={classNames("min-w-0 flex-1 truncate", isCurrent && "font-medium")}>{title}</span>
        {session.pinned && <Pin aria-label="常用工作" className="size-3 shrink-0 text-ink-soft" />}
        {session.starred && <Star aria-label="已加星标" className="size-3 shrink-0 fill-current text-ink-soft" />}
      </button>
      <Button
        data-actions
        variant="ghost"
        size="icon-sm"
        aria-label={`工作操作：${title}`}
        title="工作操作"
        aria-haspopup="menu"
        className="absolute right-0.5 size-6 bg-hover opacity-0 focus-visible:opacity-100 group-hover/row:opacity-100 aria-expanded:opacity-100"
      >
        <Ellipsis />
      </Button>
    </div>
  );
});

function SessionStatusMark({ session: { id, durablePending } }: { session: AgentSessionMeta }) {
  const status = useAtomValue(useMemo(() => atom((get) => get(sessionStatusMapAtom).get(id)), [id]));
  return <StatusMark status={status ?? "idle"} isUnfinished={durablePending} />;
}
