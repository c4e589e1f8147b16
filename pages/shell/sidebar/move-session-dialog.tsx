import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import { useState } from "react";
import { toast } from "sonner";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { uiCopy } from "../../rules/ui-copy.ts";
import { Button } from "../../ui/button.tsx";
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from "../../ui/dialog.tsx";
import { ProjectRootBadge } from "../../ui/project-root-badge.tsx";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../../ui/select.tsx";
import { Spinner } from "../../ui/spinner.tsx";

interface MoveSessionDialogProps {
  sourceWorkspaceId: string | undefined;
  workspaces: AgentWorkspace[];
  /** Rejects with the core's refusal. */
  onMove: (targetWorkspaceId: string) => Promise<void>;
  onClose: () => void;
}

export function MoveSessionDialog({ sourceWorkspaceId, workspaces, onMove, onClose }: MoveSessionDialogProps) {
  const [target, setTarget] = useState("");
  const [isBusy, setBusy] = useState(false);
  const choices = workspaces.filter((workspace) => workspace.id !== sourceWorkspaceId);

  const confirm = async () => {
    if (!target || isBusy) return;
    setBusy(true);
    try {
      await onMove(target);
      onClose();
    } catch (error) {
      console.error("[迁移会话] 迁移失败:", error);
      toast.error("迁移失败", { description: getIpcErrorMessage(error, "未知错误") });
      setBusy(false);
    }
  };

  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="max-w-md">
        <DialogHeader>
          <DialogTitle>迁移到其他项目</DialogTitle>
          <DialogDescription>选择目标项目，工作将完整迁移过去。</DialogDescription>
        </DialogHeader>
        {choices.length === 0 ? (
          <p className="text-ink-soft">没有其他可用的项目，请先创建新的项目。</p>
        ) : (
          <Select value={target} onValueChange={setTarget} disabled={isBusy}>
            <SelectTrigger aria-label="目标项目">
              <SelectValue placeholder="选择目标项目" />
            </SelectTrigger>
            <SelectContent>
              {choices.map((workspace) => (
                <SelectItem key={workspace.id} value={workspace.id}>
                  <span className="flex items-center gap-2">
                    {workspace.name}
                    <ProjectRootBadge {...workspace} />
                  </span>
                </SelectItem>
              ))}
            </SelectContent>
          </Select>
        )}
        <DialogFooter>
          <Button variant="outline" disabled={isBusy} onClick={onClose}>
            {uiCopy.c021}
          </Button>
          <Button disabled={!target || isBusy} onClick={confirm}>
            {isBusy && <Spinner />}
            {isBusy ? "迁移中..." : "确认迁移"}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
