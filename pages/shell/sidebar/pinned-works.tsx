import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { useAtomValue } from "jotai";
import { Pin, Star } from "lucide-react";
import { formatRelativeTime, TEMPORARY_GROUP_NAME } from "../../rules/session-list.ts";
import { workspacesAtom } from "../../state/sessions.ts";
import { Button } from "../../ui/button.tsx";
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from "../../ui/dropdown-menu.tsx";

const SHORTCUTS = 3;

interface PinnedWorksProps {
  works: AgentSessionMeta[];
  onSelect: (session: AgentSessionMeta) => void;
}

export function PinnedWorks({ works, onSelect }: PinnedWorksProps) {
  const now = Date.now();
  return (
    <section aria-label="置顶工作" className="pb-1 pl-2">
      <div className="flex h-7 items-center justify-between px-1.5 text-ink-soft text-xs">
        置顶
        {works.length > SHORTCUTS && <AllPinnedWorks works={works} onSelect={onSelect} />}
      </div>
      {works.slice(0, SHORTCUTS).map((work) => (
        <button
          key={work.id}
          type="button"
          data-session-id={work.id}
          title={work.title}
          onClick={() => onSelect(work)}
          className="flex h-8 w-full items-center gap-2 rounded-md px-1.5 text-left hover:bg-hover"
        >
          <Pin aria-hidden className="size-3.5 shrink-0 text-ink-soft" />
          <span className="min-w-0 flex-1 truncate">{work.title}</span>
          {work.starred && <Star aria-label="已加星标" className="size-3 shrink-0 fill-current text-ink-soft" />}
          <time dateTime={new Date(work.updatedAt).toISOString()} className="shrink-0 text-ink-soft text-xs">
            {formatRelativeTime(work.updatedAt, now)}
          </time>
        </button>
      ))}
    </section>
  );
}

function AllPinnedWorks({ works, onSelect }: PinnedWorksProps) {
  const projects = new Map(useAtomValue(workspacesAtom).map((workspace) => [workspace.id, workspace.name]));
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          className="-mr-1.5 h-6 px-1.5 font-normal text-xs"
          aria-label={`全部置顶（${works.length}）`}
        >
          全部 {works.length}
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="max-w-80">
        {works.map((work) => (
          <DropdownMenuItem key={work.id} onSelect={() => onSelect(work)}>
            <span className="min-w-0 flex-1 truncate">{work.title}</span>
            <span className="max-w-28 shrink-0 truncate text-ink-soft text-xs">
              {projects.get(work.workspaceId ?? "") ?? TEMPORARY_GROUP_NAME}
            </span>
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
