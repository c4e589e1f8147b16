import { useSetAtom } from "jotai";
import { Archive, LayoutGrid, PanelLeftClose, Settings, Smartphone } from "lucide-react";
import type { ReactNode } from "react";
import { AccountMenuButton } from "../../settings/account/account-menu-button.tsx";
import { UpdateRailButton } from "../../settings/account/update-rail-button.tsx";
import { sidebarCollapsedAtom } from "../../state/layout.ts";
import { openPreferencesAtom, showArchivedSessionsAtom, sidebarSectionAtom } from "../../state/navigation.ts";
import { IssueReportEntry } from "../../support/issue-report-link.tsx";
import { BrandMark } from "../../ui/brand-mark.tsx";
import { Button } from "../../ui/button.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from "../../ui/dropdown-menu.tsx";
import { Tooltip } from "../../ui/tooltip.tsx";
import { NAV_ITEMS } from "./nav-items.ts";

interface PersonalSidebarProps {
  collapsed?: boolean;
  /** The session list. */
  children: ReactNode;
}

/** The sidebar on the left with the session list and the menu. */
export function PersonalSidebar({ collapsed = false, children }: PersonalSidebarProps) {
  const setCollapsed = useSetAtom(sidebarCollapsedAtom);
  const goToSessions = useGoToSessions();
  return (
    <aside
      aria-label="个人工作台"
      data-collapsed={collapsed}
      className="flex w-66 shrink-0 flex-col border-line border-r bg-side data-[collapsed=true]:hidden"
    >
      <div className="drag-region flex h-12 shrink-0 items-center gap-1 pr-2 pl-3">
        <button
          type="button"
          aria-label="返回工作"
          onClick={() => goToSessions(false)}
          className="no-drag flex h-8 items-center gap-2 rounded-md px-1.5"
        >
          <BrandMark className="size-4.5" />
          <b className="font-semibold">Velmora</b>
          <span className="text-ink-soft text-xs">个人版</span>
        </button>
        <Tooltip content="折叠侧栏" side="right">
          <Button
            variant="ghost"
            size="icon-sm"
            className="ml-auto"
            aria-label="折叠侧栏"
            onClick={() => setCollapsed(true)}
          >
            <PanelLeftClose />
          </Button>
        </Tooltip>
      </div>
      {children}
      <footer className="flex shrink-0 flex-col gap-0.5 border-line border-t p-2">
        <IssueReportEntry />
        <ToolsMenu />
        <div className="grid grid-cols-[minmax(0,1fr)_auto] items-center gap-1">
          <AccountMenuButton expanded />
          <UpdateRailButton />
        </div>
      </footer>
    </aside>
  );
}

function useGoToSessions() {
  const setSection = useSetAtom(sidebarSectionAtom);
  const setArchived = useSetAtom(showArchivedSessionsAtom);
  return (archived: boolean) => {
    setArchived(archived);
    setSection("work");
  };
}

function ToolsMenu() {
  const goToSessions = useGoToSessions();
  const setSection = useSetAtom(sidebarSectionAtom);
  const openPreferences = useSetAtom(openPreferencesAtom);
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          data-companion="nav-tools"
          className="h-8 justify-start gap-2.5 px-2 font-normal text-ink"
        >
          <LayoutGrid className="text-ink-soft" />
          工具与设置
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent side="top" align="start" aria-label="工作与工具" className="w-56">
        {NAV_ITEMS.map(({ section, label, icon: Icon, companion }) => (
          <DropdownMenuItem
            key={section}
            data-companion={companion}
            onSelect={() => (section === "work" ? goToSessions(false) : setSection(section))}
          >
            <Icon />
            {label}
          </DropdownMenuItem>
        ))}
        <DropdownMenuItem onSelect={() => goToSessions(true)}>
          <Archive />
          已归档
        </DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem onSelect={() => openPreferences("bots")}>
          <Smartphone />
          手机连接
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={() => openPreferences()}>
          <Settings />
          设置
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
