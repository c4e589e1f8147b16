import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { useAtomValue } from "jotai";
import { Pin, Star } from "lucide-react";
import { formatRelativeTime, TEMPORARY_GROUP_NAME } from "../../rules/session-list.ts";
import { workspacesAtom } from "../../state/sessions.ts";
import { Button } from "../../ui/button.tsx";
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from "../../ui/dropdown-menu.tsx";

const SHORTCUTS = 3;

interface PinnedSessionsProps {
  sessions: AgentSessionMeta[];
  onSelect: (session: AgentSessionMeta) => void;
}

export function PinnedSessions({ sessions, onSelect }: PinnedSessionsProps) {
  const now = Date.now();
  return (
    <section aria-label="置顶工作" className="pb-1 pl-2">
      <div className="flex h-7 items-center justify-between px-1.5 text-ink-soft text-xs">
        置顶
        {sessions.length > SHORTCUTS && <AllPinnedSessions sessions={sessions} onSelect={onSelect} />}
      </div>
      {sessions.slice(0, SHORTCUTS).map((session) => (
        <button
          key={session.id}
          type="button"
          data-session-id={session.id}
          title={session.title}
          onClick={() => onSelect(session)}
          className="flex h-8 w-full items-center gap-2 rounded-md px-1.5 text-left hover:bg-hover"
        >
          <Pin aria-hidden className="size-3.5 shrink-0 text-ink-soft" />
          <span className="min-w-0 flex-1 truncate">{session.title}</span>
          {session.starred && <Star aria-label="已加星标" className="size-3 shrink-0 fill-current text-ink-soft" />}
          <time dateTime={new Date(session.updatedAt).toISOString()} className="shrink-0 text-ink-soft text-xs">
            {formatRelativeTime(session.updatedAt, now)}
          </time>
        </button>
      ))}
    </section>
  );
}

function AllPinnedSessions({ sessions, onSelect }: PinnedSessionsProps) {
  const workspaces = new Map(useAtomValue(workspacesAtom).map((workspace) => [workspace.id, workspace.name]));
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          className="-mr-1.5 h-6 px-1.5 font-normal text-xs"
          aria-label={`全部置顶（${sessions.length}）`}
        >
          全部 {sessions.length}
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="max-w-80">
        {sessions.map((session) => (
          <DropdownMenuItem key={session.id} onSelect={() => onSelect(session)}>
            <span className="min-w-0 flex-1 truncate">{session.title}</span>
            <span className="max-w-28 shrink-0 truncate text-ink-soft text-xs">
              {workspaces.get(session.workspaceId ?? "") ?? TEMPORARY_GROUP_NAME}
            </span>
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
