import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { useState } from "react";
import { uiCopy } from "../../rules/ui-copy.ts";
import { Button } from "../../ui/button.tsx";
import { Choice } from "../../ui/choice.tsx";
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from "../../ui/dialog.tsx";
import { showTitledFailure } from "../../ui/failures.ts";
import { ProjectRootBadge } from "../../ui/project-root-badge.tsx";
import { Spinner } from "../../ui/spinner.tsx";
import { useBusy } from "../../ui/use-busy.ts";

interface MoveSessionDialogProps {
  sourceWorkspaceId: string | undefined;
  workspaces: AgentWorkspace[];
  /** Rejects with the core's error. */
  onMove: (targetWorkspaceId: string) => Promise<void>;
  onClose: () => void;
}

export function MoveSessionDialog({ sourceWorkspaceId, workspaces, onMove, onClose }: MoveSessionDialogProps) {
  const [target, setTarget] = useState("");
  const [isBusy, run] = useBusy();
  const choices = workspaces.filter((workspace) => workspace.id !== sourceWorkspaceId);

  const confirm = () =>
    run(() => onMove(target).then(onClose, (error) => showTitledFailure("[迁移会话] 迁移失败:", error, "移动失败")));

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="max-w-md">
        <DialogHeader>
          <DialogTitle>移到另一个项目</DialogTitle>
          <DialogDescription>
            对话和只属于这项工作的文件会移过去。写进原项目的成果留在原处，这项工作仍然可以使用它们。
          </DialogDescription>
        </DialogHeader>
        {choices.length === 0 ? (
          <p className="text-ink-soft">没有其他可用的项目，请先创建新的项目。</p>
        ) : (
          <Choice
            aria-label="目标项目"
            placeholder="选择目标项目"
            value={target}
            disabled={isBusy}
            options={choices.map((workspace) => ({
              value: workspace.id,
              label: (
                <span className="flex items-center gap-2">
                  {workspace.name}
                  <ProjectRootBadge {...workspace} />
                </span>
              ),
            }))}
            onChange={setTarget}
          />
        )}
        <DialogFooter>
          <Button variant="outline" disabled={isBusy} onClick={onClose}>
            {uiCopy.cancelMove}
          </Button>
          <Button disabled={!target || isBusy} onClick={confirm}>
            {isBusy && <Spinner />}
            {isBusy ? "正在移动..." : "移到这个项目"}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
