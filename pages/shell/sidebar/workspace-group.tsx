import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { ChevronRight, Folder, FolderOpen, Plus } from "lucide-react";
import { memo } from "react";
import { type SessionEntry, type SessionGroup, TEMPORARY_GROUP_ID } from "../../rules/session-list.ts";
import { Button } from "../../ui/button.tsx";
import { classNames } from "../../ui/class-names.ts";
import { SessionRow } from "./session-row.tsx";

export interface WorkspaceGroupProps {
  group: SessionGroup;
  /** The entries that are shown. The others are collapsed. */
  entries: SessionEntry[];
  isCollapsed: boolean;
  isExpanded: boolean;
  /** How many entries are collapsed unless the group is expanded. */
  foldable: number;
  canCreate: boolean;
  closedParents: Set<string>;
  onCollapse: (groupId: string) => void;
  onExpand: (groupId: string) => void;
  onToggleChildren: (sessionId: string) => void;
  onCreate: (groupId: string) => void;
  onSelect: (session: AgentSessionMeta) => void;
}

export const WorkspaceGroup = memo(function WorkspaceGroup(props: WorkspaceGroupProps) {
  const { group, entries, isCollapsed, isExpanded, closedParents, onSelect, onToggleChildren } = props;
  const { id, name } = group;
  const FolderIcon = isCollapsed ? Folder : FolderOpen;
  return (
    <section aria-label={name}>
      <div className="group/head relative flex h-8 items-center rounded-md hover:bg-hover">
        <button
          type="button"
          aria-expanded={!isCollapsed}
          title={name}
          onClick={() => props.onCollapse(id)}
          className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-md px-1.5 text-left text-ink-soft text-xs"
        >
          <FolderIcon className="size-3.5 shrink-0" />
          <span className="truncate font-medium">{name}</span>
          <ChevronRight
            className={classNames("size-3 shrink-0 opacity-60 transition-transform", !isCollapsed && "rotate-90")}
          />
          <span className="ml-auto tabular-nums">{group.entries.length > 0 && group.entries.length}</span>
        </button>
        {props.canCreate && id !== TEMPORARY_GROUP_ID && (
          <Button
            variant="ghost"
            size="icon-sm"
            className="absolute right-0.5 size-6 bg-hover opacity-0 focus-visible:opacity-100 group-hover/head:opacity-100"
            aria-label={`在${name}中新建工作`}
            title={`在${name}中新建工作`}
            onClick={() => props.onCreate(id)}
          >
            <Plus />
          </Button>
        )}
      </div>
      {!isCollapsed && group.entries.length === 0 && (
        <p className="flex h-7 items-center pl-6.5 text-ink-soft text-xs">
          {group.hidesArchived ? "工作都已归档" : "还没有工作"}
        </p>
      )}
      {!isCollapsed &&
        entries.map(({ session, children }) => {
          const isOpen = !closedParents.has(session.id);
          const childrenId = `delegation-children-${session.id}`;
          return (
            <div key={session.id}>
              <SessionRow
                session={session}
                childCount={children.length}
                isOpen={isOpen}
                childrenId={childrenId}
                onToggle={onToggleChildren}
                onSelect={onSelect}
              />
              {children.length > 0 && isOpen && (
                // biome-ignore lint/a11y/useSemanticElements: a fieldset is for form controls, and these are rows
                <div id={childrenId} role="group" aria-label={`${session.title}的子工作`}>
                  {children.map((child) => (
                    <SessionRow key={child.id} session={child} isSubSession onSelect={onSelect} />
                  ))}
                </div>
              )}
            </div>
          );
        })}
      {!isCollapsed && props.foldable > 0 && (
        <button
          type="button"
          aria-expanded={isExpanded}
          onClick={() => props.onExpand(id)}
          className="flex h-7 w-full items-center rounded-md pl-6.5 text-left text-ink-soft text-xs hover:text-ink"
        >
          {isExpanded ? "收起额外工作" : `查看其余 ${props.foldable} 项`}
        </button>
      )}
    </section>
  );
});
