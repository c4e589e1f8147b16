// The dialogs for renaming, moving and deleting a session.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { useAtomValue, useSetAtom } from "jotai";
import { type FormEvent, useState } from "react";
import { WHAT_STAYS } from "../../rules/workspace-deletion.ts";
import {
  AlertDialog,
  AlertDialogAction,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from "../../ui/alert-dialog.tsx";
import { Button } from "../../ui/button.tsx";
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from "../../ui/dialog.tsx";
import { reportFailure } from "../../ui/failures.ts";
import { TextField } from "../../ui/text-field.tsx";
import { removeSessionAtom, subSessionsAtom } from "./session-actions.ts";

interface SessionDialogProps {
  session: AgentSessionMeta;
  onClose: () => void;
}

export function RenameSessionDialog({ session, onClose }: SessionDialogProps) {
  const [name, setName] = useState(session.title);
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    if (name.trim() && (await reportFailure(pageBridge.updateAgentSessionTitle(session.id, name.trim())))) onClose();
  };
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="max-w-md">
        <form onSubmit={submit}>
          <DialogHeader>
            <DialogTitle>给工作起个名字</DialogTitle>
            <DialogDescription>以后可以用这个名字找到它。</DialogDescription>
          </DialogHeader>
          <TextField
            aria-label="工作名称"
            value={name}
            autoFocus
            onFocus={(event) => event.target.select()}
            onChange={(event) => setName(event.target.value)}
          />
          <DialogFooter>
            <Button type="submit" disabled={!name.trim()}>
              保存名称
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}

export function RemoveSessionDialog({ session, onClose }: SessionDialogProps) {
  const subSessions = useAtomValue(subSessionsAtom)(session.id).length;
  const [withSubSessions, setWithSubSessions] = useState(false);
  const remove = useSetAtom(removeSessionAtom);
  return (
    <AlertDialog open onOpenChange={onClose}>
      <AlertDialogContent className="max-w-md">
        <AlertDialogHeader>
          <AlertDialogTitle>移除工作「{session.title}」？</AlertDialogTitle>
          <AlertDialogDescription>
            {session.agentCwdMode === "project"
              ? "对话、随手问答和只属于这项工作的文件会一并删除，无法恢复。写进项目里的成果会留在项目的文件夹里，只是“查找”不再列出它们。"
              : "对话、随手问答和这项工作的文件会一并删除，包括其中的成果，无法恢复。"}
            你添加的文件只删除Velmora里的副本，原来的文件还在；粘贴的图片和文字只有这一份，会一起删除。
            {WHAT_STAYS}
          </AlertDialogDescription>
        </AlertDialogHeader>
        {subSessions > 0 && (
          <label className="mt-4 flex items-center gap-2">
            <input
              type="checkbox"
              className="size-4"
              checked={withSubSessions}
              onChange={(event) => setWithSubSessions(event.target.checked)}
            />
            同时删除 {subSessions} 项子工作
          </label>
        )}
        <AlertDialogFooter>
          <AlertDialogCancel>保留工作</AlertDialogCancel>
          <AlertDialogAction variant="destructive" onClick={() => reportFailure(remove(session.id, withSubSessions))}>
            确认移除
          </AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
