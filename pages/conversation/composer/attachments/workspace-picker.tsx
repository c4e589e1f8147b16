// Selects the workspace of a new session, or creates one. The composer's text and attachments are kept.
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { useAtomValue, useStore } from "jotai";
import { Blocks, Check, ChevronDown, Folder, FolderPlus } from "lucide-react";
import { type FormEvent, useEffect, useState } from "react";
import { toast } from "sonner";
import { getIpcErrorMessage } from "../../../rules/errors.ts";
import { mainViewAtom } from "../../../state/navigation.ts";
import { workspacesAtom } from "../../../state/sessions.ts";
import { Button } from "../../../ui/button.tsx";
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from "../../../ui/dialog.tsx";
import { Popover, PopoverContent, PopoverTrigger } from "../../../ui/popover.tsx";
import { TextField } from "../../../ui/text-field.tsx";
import { moveNewSession } from "../../move-session.ts";
import { movingSessionIdsAtom, sessionAtomFamily } from "../../session.ts";
import { returnFocusToComposer } from "../composer-input.ts";

export function WorkspacePicker({ sessionId }: { sessionId: string }) {
  const store = useStore();
  const workspaces = useAtomValue(workspacesAtom);
  const { workspace: current } = useAtomValue(sessionAtomFamily(sessionId));
  const isMoving = useAtomValue(movingSessionIdsAtom).has(sessionId);
  const [isOpen, setIsOpen] = useState(false);
  const [isCreating, setIsCreating] = useState(false);

  const choose = async (workspace: AgentWorkspace) => {
    if (
      workspace.id === current?.id ||
      (await moveNewSession(store, sessionId, async () => workspace, "项目切换失败"))
    ) {
      setIsOpen(false);
    }
  };
  return (
    <>
      <Popover open={isOpen} onOpenChange={setIsOpen}>
        <PopoverTrigger asChild>
          <Button
            variant="ghost"
            size="sm"
            aria-label="选择这项工作的项目"
            aria-description={current?.name}
            disabled={isMoving}
            className="mb-1 max-w-full gap-1.5 self-start px-2 font-normal"
          >
            <Folder />
            <span className="truncate">{current?.name ?? "选择项目"}</span>
            <ChevronDown className="size-3.5" />
          </Button>
        </PopoverTrigger>
        <PopoverContent
          side="top"
          align="start"
          aria-label="选择项目"
          className="flex w-80 flex-col p-1"
          onCloseAutoFocus={returnFocusToComposer}
        >
          <p className="px-2 pt-1.5 pb-1 font-medium text-sm">选择项目</p>
          {/* biome-ignore lint/a11y/useSemanticElements: contains buttons, not form fields */}
          <div role="group" aria-label="可用项目" className="max-h-72 overflow-y-auto">
            {workspaces.map((workspace) => (
              <button
                key={workspace.id}
                type="button"
                aria-pressed={workspace.id === current?.id}
                disabled={isMoving}
                onClick={() => void choose(workspace)}
                className="flex w-full items-center gap-2 rounded-md px-2 py-1.5 text-left text-sm hover:bg-hover focus-visible:-outline-offset-2 disabled:opacity-50"
              >
                <span className="min-w-0 grow">
                  <span className="block truncate">{workspace.name}</span>
                  <span className="block truncate text-ink-soft text-xs">{folderOf(workspace) ?? "Velmora项目"}</span>
                </span>
                {workspace.id === current?.id && <Check aria-hidden className="size-4 shrink-0 text-accent" />}
              </button>
            ))}
          </div>
          {current && <SaveFolder workspace={current} />}
          <Button
            variant="ghost"
            size="sm"
            disabled={isMoving}
            className="justify-start px-2"
            onClick={() => {
              setIsCreating(true);
              setIsOpen(false);
            }}
          >
            <FolderPlus />
            新建项目
          </Button>
          <Button
            variant="ghost"
            size="sm"
            className="justify-start px-2"
            onClick={() => {
              setIsOpen(false);
              store.set(mainViewAtom, "workspace-skills");
            }}
          >
            <Blocks />
            项目技能与 MCP
          </Button>
        </PopoverContent>
      </Popover>
      <NewWorkspaceDialog sessionId={sessionId} isOpen={isCreating} onOpenChange={setIsCreating} />
    </>
  );
}

const folderOf = ({ projectRootPath, externalPath }: AgentWorkspace) => projectRootPath ?? externalPath;

/** Shows the folder in which the session's files will be saved. */
function SaveFolder({ workspace }: { workspace: AgentWorkspace }) {
  const [filesPath, setFilesPath] = useState<string>();
  const { slug } = workspace;
  const known = folderOf(workspace);
  useEffect(() => {
    if (known) return;
    let isWanted = true;
    pageBridge.getWorkspaceFilesPath(slug).then(
      (path) => isWanted && setFilesPath(path),
      (error) => toast.error(getIpcErrorMessage(error, "没能读取项目的文件夹")),
    );
    return () => {
      isWanted = false;
    };
  }, [slug, known]);
  const folder = known ?? filesPath;
  return (
    <p title={folder} className="my-1 truncate border-line border-y px-2 py-1.5 text-ink-soft text-xs">
      保存到 {folder ?? "…"}
    </p>
  );
}

interface NewWorkspaceDialogProps {
  sessionId: string;
  isOpen: boolean;
  onOpenChange(isOpen: boolean): void;
}

function NewWorkspaceDialog({ sessionId, isOpen, onOpenChange }: NewWorkspaceDialogProps) {
  const store = useStore();
  const isMoving = useAtomValue(movingSessionIdsAtom).has(sessionId);
  const [name, setName] = useState("");
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (!name.trim()) return;
    const create = () => pageBridge.createAgentWorkspace({ name: name.trim() });
    if (!(await moveNewSession(store, sessionId, create, "新建项目失败"))) return;
    onOpenChange(false);
    setName("");
  };
  return (
    <Dialog open={isOpen} onOpenChange={(open) => !isMoving && onOpenChange(open)}>
      <DialogContent hideClose onCloseAutoFocus={returnFocusToComposer}>
        <form onSubmit={(event) => void submit(event)}>
          <DialogHeader>
            <DialogTitle>新建项目</DialogTitle>
            <DialogDescription>为这项工作选择一个新的归属，已写的内容和附件会保留。</DialogDescription>
          </DialogHeader>
          <TextField
            autoFocus
            aria-label="项目名称"
            placeholder="项目名称"
            maxLength={100}
            value={name}
            onChange={({ target }) => setName(target.value)}
          />
          <DialogFooter>
            <Button variant="outline" disabled={isMoving} onClick={() => onOpenChange(false)}>
              取消
            </Button>
            <Button type="submit" disabled={isMoving || name.trim() === ""}>
              {isMoving ? "正在创建…" : "创建并使用"}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}
