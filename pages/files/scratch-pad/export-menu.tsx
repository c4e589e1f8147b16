// Exports the scratch pad as a Markdown file: to the session's folder, to the workspace, or to a selected location.
import type { Editor } from "@tiptap/core";
import { useAtomValue } from "jotai";
import { FileDown } from "lucide-react";
import type { ReactNode } from "react";
import { toast } from "sonner";
import { sourceOf } from "../../rendering/editor/source-text.ts";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { baseName } from "../../rules/paths.ts";
import { agentSessionsAtom, currentWorkspaceIdAtom, workspacesAtom } from "../../state/sessions.ts";
import { tabsAtom } from "../../state/tabs.ts";
import { Button } from "../../ui/button.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from "../../ui/dropdown-menu.tsx";
import { ProjectRootBadge } from "../../ui/project-root-badge.tsx";
import { showInFolder } from "../../ui/show-in-folder.ts";
import { targetSessionIdAtom } from "./pad-actions.ts";
import { toExport } from "./pad-document.ts";
import { exportFileName, resolveExportWorkspaceId } from "./pad-rules.ts";

export function ExportMenu({ editor, className }: { editor: Editor | null; className: string }) {
  const sessionId = useAtomValue(targetSessionIdAtom);
  const tab = useAtomValue(tabsAtom).find((one) => one.type === "agent" && one.sessionId === sessionId);
  const workspaceId = resolveExportWorkspaceId(
    sessionId,
    useAtomValue(agentSessionsAtom),
    useAtomValue(currentWorkspaceIdAtom),
  );
  const workspace = useAtomValue(workspacesAtom).find(({ id }) => id === workspaceId);

  /** `findPlace` returns a folder, or the path of the file if `isFile` is true. */
  const exportTo =
    (findPlace: (name: string) => Promise<string | null> | null, isFile = false) =>
    async () => {
      const markdown = editor && toExport(editor.state.doc, sourceOf(editor));
      if (!markdown) return;
      try {
        const name = exportFileName(new Date());
        const place = await findPlace(name);
        if (!place) return;
        const path = await pageBridge.exportScratchPad(markdown, place, isFile ? "" : name);
        // The folder of a work isn't listed among the project's files.
        toast.success(`已导出 ${baseName(path)}`, {
          action: { label: "打开文件夹", onClick: () => void showInFolder(path) },
        });
      } catch (error) {
        console.error("[ScratchPad] 导出失败:", error);
        toast.error(`导出失败：${getIpcErrorMessage(error, String(error).replace(/^.*Error: /, ""))}`);
      }
    };
  const sessionFolder = () => (workspaceId ? pageBridge.getAgentSessionPath(workspaceId, sessionId!) : null);
  const workspaceFolder = () => (workspace?.slug ? pageBridge.getWorkspaceFilesPath(workspace.slug) : null);
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" title="导出为 Markdown" disabled={!editor} className={className}>
          <FileDown />
          <span>导出</span>
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent side="top" align="end" className="w-64">
        <DropdownMenuLabel>导出为 Markdown</DropdownMenuLabel>
        <Place label="保存到工作目录" disabled={!sessionId} onSelect={exportTo(sessionFolder)}>
          <span className="truncate">{tab?.title ?? "没有打开的工作"}</span>
        </Place>
        <Place label="保存到项目根目录" disabled={!workspace} onSelect={exportTo(workspaceFolder)}>
          <span className="truncate">{workspace?.name ?? "没有当前项目"}</span>
          <ProjectRootBadge
            projectRootPath={workspace?.projectRootPath}
            projectRootStatus={workspace?.projectRootStatus}
          />
        </Place>
        <DropdownMenuSeparator />
        <DropdownMenuItem onSelect={exportTo((name) => pageBridge.chooseExportPath(name), true)}>
          浏览选择位置...
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

interface PlaceProps {
  label: string;
  disabled: boolean;
  onSelect(): void;
  children: ReactNode;
}

function Place({ label, children, ...props }: PlaceProps) {
  return (
    <DropdownMenuItem className="h-auto flex-col items-stretch gap-0 py-1.5" {...props}>
      {label}
      <span className="flex items-center gap-1.5 text-ink-soft text-xs">{children}</span>
    </DropdownMenuItem>
  );
}
