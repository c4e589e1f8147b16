import { useAtomValue, useSetAtom } from "jotai";
import { Blocks, ChevronDown } from "lucide-react";
import { mainViewAtom } from "../../state/navigation.ts";
import { currentWorkspaceAtom } from "../../state/sessions.ts";
import { Button } from "../../ui/button.tsx";
import { Popover, PopoverClose, PopoverContent, PopoverTrigger } from "../../ui/popover.tsx";
import { WorkspaceSelector } from "../sidebar/workspace-selector.tsx";

/** The menu above the pages for skills and servers. It shows the current workspace and lets the person switch. */
export function WorkspaceMenu() {
  const workspace = useAtomValue(currentWorkspaceAtom);
  const setMainView = useSetAtom(mainViewAtom);
  return (
    <Popover>
      <PopoverTrigger asChild>
        <Button
          variant="ghost"
          aria-label="切换或管理项目"
          aria-description={workspace?.name}
          className="h-8 min-w-0 shrink gap-1 px-2 text-ink"
        >
          <b className="max-w-56 truncate font-semibold">{workspace?.name ?? "临时工作"}</b>
          <ChevronDown className="text-ink-soft" />
        </Button>
      </PopoverTrigger>
      <PopoverContent align="start" className="w-76">
        <WorkspaceSelector />
        <PopoverClose asChild>
          <Button
            variant="ghost"
            size="sm"
            className="w-full justify-start px-2"
            disabled={!workspace}
            onClick={() => setMainView("workspace-skills")}
          >
            <Blocks />
            这个项目的技能与 MCP
          </Button>
        </PopoverClose>
      </PopoverContent>
    </Popover>
  );
}
