import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { isDelegated } from "@velmora/shared/utils/session-tree.ts";
import { useAtom, useAtomValue, useSetAtom } from "jotai";
import { ArrowLeft, ChevronDown, FolderCog, Search, SquarePen, TextSearch, X } from "lucide-react";
import { type KeyboardEvent, useCallback, useEffect, useMemo, useRef, useState } from "react";
import { createSessionAtom } from "../../conversation/create-session.ts";
import {
  type GroupingInput,
  groupSessionsByWorkspace,
  listPinnedSessions,
  shownEntries,
  TEMPORARY_GROUP_ID,
} from "../../rules/session-list.ts";
import { setMember } from "../../state/collections.ts";
import { FOCUS_INPUT_EVENT } from "../../state/composer-focus.ts";
import { showArchivedSessionsAtom, sidebarSectionAtom } from "../../state/navigation.ts";
import { sessionStatusMapAtom } from "../../state/runs.ts";
import {
  currentAgentSessionIdAtom,
  listedSessionsAtom,
  sessionsReadAtom,
  workspacesAtom,
  workspacesLoadedAtom,
} from "../../state/sessions.ts";
import { openTabAtom } from "../../state/tab-navigation.ts";
import { Button } from "../../ui/button.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from "../../ui/dropdown-menu.tsx";
import { isFocusFree } from "../../ui/focus-return.ts";
import { Popover, PopoverContent, PopoverTrigger } from "../../ui/popover.tsx";
import { TextField } from "../../ui/text-field.tsx";
import { useGrowingLimit } from "../../ui/use-growing-limit.ts";
import { searchContentAtom } from "../palette/content-search.ts";
import { MoveSessionDialog } from "./move-session-dialog.tsx";
import { PinnedSessions } from "./pinned-sessions.tsx";
import { moveSessionAtom } from "./session-actions.ts";
import { RemoveSessionDialog, RenameSessionDialog } from "./session-dialogs.tsx";
import { SessionHoverPreview } from "./session-hover-preview.tsx";
import { type SessionDialogKind, SessionMenus } from "./session-menu.tsx";
import { WorkspaceGroup } from "./workspace-group.tsx";
import { WorkspaceSelector } from "./workspace-selector.tsx";

/** The minimum number of characters for a search in the transcripts. */
const SHORTEST_SEARCH = 2;

/** The session list, grouped by workspace. */
export function SessionList() {
  const [isArchived, setArchived] = useAtom(showArchivedSessionsAtom);
  const [isSearching, setSearching] = useState(false);
  const [filter, setFilter] = useState("");
  const [dialog, setDialog] = useState<{ kind: SessionDialogKind; session: AgentSessionMeta } | null>(null);
  const collapsed = useIdSet();
  const expanded = useIdSet();
  const closedParents = useIdSet();

  const sessions = useAtomValue(listedSessionsAtom);
  const workspaces = useAtomValue(workspacesAtom);
  // Waits for the workspaces, because without them all sessions would be listed as temporary.
  const areWorkspacesRead = useAtomValue(workspacesLoadedAtom);
  const isReady = useAtomValue(sessionsReadAtom) && areWorkspacesRead;
  const currentId = useAtomValue(currentAgentSessionIdAtom);
  const statuses = useAtomValue(sessionStatusMapAtom);
  const groups = useMemo(
    () => groupSessionsByWorkspace({ sessions, workspaces, filter, archived: isArchived }),
    [sessions, workspaces, filter, isArchived],
  );
  const pinned = useMemo(() => (isArchived ? [] : listPinnedSessions(sessions)), [sessions, isArchived]);
  const archivedCount = sessions.filter(({ archived }) => archived).length;
  const { limit, endRef } = useGrowingLimit(`${isArchived}:${filter}`);
  const scroller = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls to the top when the list changes
  useEffect(() => {
    scroller.current?.scrollTo(0, 0);
  }, [isArchived, filter]);

  const setSection = useSetAtom(sidebarSectionAtom);
  const openTab = useSetAtom(openTabAtom);
  const createSession = useSetAtom(createSessionAtom);
  const moveSession = useSetAtom(moveSessionAtom);
  const searchContent = useSetAtom(searchContentAtom);

  const openSession = useCallback(
    ({ id, title }: AgentSessionMeta) => openTab({ type: "agent", sessionId: id, title }),
    [openTab],
  );
  const openPinned = (session: AgentSessionMeta) => {
    setFilter("");
    setSearching(false);
    collapsed.remove(session.workspaceId ?? TEMPORARY_GROUP_ID);
    if (isDelegated(session)) closedParents.remove(session.parentSessionId!);
    openSession(session);
  };
  const createNew = () => {
    setSection("work");
    setArchived(false);
    setFilter("");
    void createSession({ draft: true });
  };
  const { remove: showGroup } = collapsed;
  const createIn = useCallback(
    (workspaceId: string) => {
      showGroup(workspaceId);
      setFilter("");
      void createSession({ draft: true, workspaceId });
    },
    [createSession, showGroup],
  );
  const searchButton = useRef<HTMLButtonElement>(null);
  const toggleSearch = () => {
    if (isSearching) setFilter("");
    setSearching(!isSearching);
  };
  const canSearchContent = filter.trim().length >= SHORTEST_SEARCH;
  const onSearchKey = ({ key, nativeEvent }: KeyboardEvent) => {
    if (nativeEvent.isComposing) return;
    if (key === "Enter" && canSearchContent && groups.length === 0) return searchContent(filter);
    if (key !== "Escape") return;
    toggleSearch();
    searchButton.current?.focus();
  };
  const closeDialog = () => setDialog(null);

  const canFold = !isArchived && filter.trim() === "";
  /**
   * These are always shown: the open session, and those that are running, waiting for the person or have just ended.
   */
  const matters = (id: string) => id === currentId || statuses.has(id);
  let left = limit;
  const drawnGroups = (isReady ? groups : []).flatMap((group) => {
    if (left <= 0) return [];
    const isExpanded = expanded.ids.has(group.id);
    const folded = canFold ? shownEntries(group.entries, matters) : group.entries;
    const unfolded = isExpanded ? group.entries : folded;
    const entries = unfolded.length > left ? unfolded.slice(0, left) : unfolded;
    left -= entries.length + 1;
    return [{ group, entries, isExpanded, foldable: group.entries.length - folded.length }];
  });

  return (
    <>
      <div className="flex min-h-0 flex-1 flex-col">
        <div className="flex gap-1 px-2 pb-2">
          <Button
            variant="outline"
            className="h-8 flex-1 justify-start px-2.5"
            data-companion="new-work"
            onClick={createNew}
          >
            <SquarePen className="text-accent" />
            新工作
          </Button>
          <Button
            ref={searchButton}
            variant="ghost"
            className="h-8 px-2.5 font-normal text-xs"
            aria-label="查找项目或工作"
            aria-pressed={isSearching}
            onClick={toggleSearch}
          >
            <Search />
            查找工作
          </Button>
        </div>
        {isSearching && (
          <div className="relative px-2 pb-2">
            <TextField
              aria-label="筛选工作"
              placeholder="查找项目或工作"
              className="h-8 pr-8 pl-2.5"
              autoFocus
              value={filter}
              onChange={(event) => setFilter(event.target.value)}
              onKeyDown={onSearchKey}
            />
            {filter && (
              <Button
                variant="ghost"
                size="icon-sm"
                className="absolute top-1 right-3 size-6"
                aria-label="清除筛选"
                onClick={() => setFilter("")}
              >
                <X />
              </Button>
            )}
          </div>
        )}
        <SessionMenus onDialog={(kind, session) => setDialog({ kind, session })}>
          <SessionHoverPreview>
            <div ref={scroller} className="min-h-0 flex-1 scroll-pt-8 overflow-y-auto [scrollbar-gutter:stable]">
              {pinned.length > 0 && <PinnedSessions sessions={pinned} onSelect={openPinned} />}
              <div className="sticky top-0 z-1 flex h-8 items-center gap-0.5 bg-side pl-2">
                <h2 className="flex-1 px-1.5 text-ink-soft text-xs">{isArchived ? "已归档" : "项目与工作"}</h2>
                <ScopeMenu isArchived={isArchived} archivedCount={archivedCount} onChange={setArchived} />
                <WorkspaceManager />
              </div>
              <div className="flex flex-col gap-1 pb-3 pl-2">
                {isArchived && (
                  <Button variant="outline" size="sm" className="mx-2 mb-1" onClick={() => setArchived(false)}>
                    <ArrowLeft />
                    回到全部工作
                  </Button>
                )}
                {drawnGroups.map(({ group, entries, isExpanded, foldable }) => (
                  <WorkspaceGroup
                    key={group.id}
                    group={group}
                    entries={entries}
                    isCollapsed={collapsed.ids.has(group.id)}
                    isExpanded={isExpanded}
                    foldable={foldable}
                    canCreate={!isArchived}
                    closedParents={closedParents.ids}
                    onCreate={createIn}
                    onSelect={openSession}
                    onCollapse={collapsed.toggle}
                    onExpand={expanded.toggle}
                    onToggleChildren={closedParents.toggle}
                  />
                ))}
                {isReady && groups.length === 0 && (
                  <p className="px-3 py-10 text-center text-ink-soft">
                    {emptyText({ sessions, workspaces, filter }, isArchived)}
                  </p>
                )}
                {canSearchContent && (
                  <Button variant="outline" size="sm" className="mx-2 mt-1" onClick={() => searchContent(filter)}>
                    <TextSearch />
                    在工作内容中查找
                  </Button>
                )}
                {left <= 0 && <div ref={endRef} data-more-rows className="h-px" />}
              </div>
            </div>
          </SessionHoverPreview>
        </SessionMenus>
      </div>
      {dialog?.kind === "rename" && <RenameSessionDialog session={dialog.session} onClose={closeDialog} />}
      {dialog?.kind === "remove" && <RemoveSessionDialog session={dialog.session} onClose={closeDialog} />}
      {dialog?.kind === "move" && (
        <MoveSessionDialog
          sourceWorkspaceId={dialog.session.workspaceId}
          workspaces={workspaces}
          onMove={(target) => moveSession(dialog.session.id, target)}
          onClose={closeDialog}
        />
      )}
    </>
  );
}

/**
 * After creating a workspace, the popover doesn't restore the focus, because the person continues in its first session.
 */
function WorkspaceManager() {
  const [isOpen, setOpen] = useState(false);
  const goesOn = useRef(false);
  return (
    <Popover
      open={isOpen}
      onOpenChange={(open) => {
        goesOn.current = false;
        setOpen(open);
      }}
    >
      <PopoverTrigger asChild>
        <Button variant="ghost" size="icon-sm" className="size-6" aria-label="管理项目" title="管理项目">
          <FolderCog />
        </Button>
      </PopoverTrigger>
      <PopoverContent
        align="start"
        className="w-76"
        // In a text field, Escape only cancels renaming.
        onEscapeKeyDown={(event) => event.target instanceof HTMLInputElement && event.preventDefault()}
        onCloseAutoFocus={(event) => {
          if (!goesOn.current) return;
          event.preventDefault();
          if (isFocusFree()) window.dispatchEvent(new CustomEvent(FOCUS_INPUT_EVENT));
        }}
      >
        <WorkspaceSelector
          onCreated={() => {
            goesOn.current = true;
            setOpen(false);
          }}
        />
      </PopoverContent>
    </Popover>
  );
}

/** A set of open or closed entries. It is kept as long as the list is mounted. */
function useIdSet() {
  const [ids, setIds] = useState(() => new Set<string>());
  const toggle = useCallback((id: string) => setIds((now) => setMember(now, id, !now.has(id))), []);
  const remove = useCallback((id: string) => setIds((now) => setMember(now, id, false)), []);
  return { ids, toggle, remove };
}

/** Old sessions are archived by themselves, so the one that the person looks for may be there. */
function emptyText(list: Omit<GroupingInput, "archived">, isArchived: boolean): string {
  if (!list.filter.trim()) return isArchived ? "还没有归档的工作" : "从一项新工作开始";
  const elsewhere = groupSessionsByWorkspace({ ...list, archived: !isArchived });
  const count = elsewhere.reduce((sum, group) => sum + group.entries.length, 0);
  if (count === 0) return "没有找到这项工作";
  return isArchived ? `归档里没有，其他工作里有 ${count} 项` : `这里没有，已归档的工作里有 ${count} 项`;
}

interface ScopeMenuProps {
  isArchived: boolean;
  archivedCount: number;
  onChange: (archived: boolean) => void;
}

function ScopeMenu({ isArchived, archivedCount, onChange }: ScopeMenuProps) {
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" className="h-6 gap-1 px-1.5 font-normal text-xs [&_svg]:size-3" aria-label="工作范围">
          {isArchived ? "已归档" : "全部"}
          <ChevronDown />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuRadioGroup value={String(isArchived)} onValueChange={(value) => onChange(value === "true")}>
          <DropdownMenuRadioItem value="false">全部工作</DropdownMenuRadioItem>
          <DropdownMenuRadioItem value="true">已归档{archivedCount > 0 && ` · ${archivedCount}`}</DropdownMenuRadioItem>
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
