import { useStore } from "jotai";
import { uiCopy } from "../../rules/ui-copy.ts";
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
import { rewindToMessage } from "./branch-session.ts";

interface RewindDialogProps {
  sessionId: string;
  /** The answer to go back to. The dialog is closed if this is null. */
  target: string | null;
  onClose(): void;
}

export function RewindDialog({ sessionId, target, onClose }: RewindDialogProps) {
  const store = useStore();
  return (
    <AlertDialog open={target !== null} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>确认回退</AlertDialogTitle>
          <AlertDialogDescription>
            回退将截断该消息之后的所有对话，文件保持现在的样子。此操作不可撤销，确定要回退吗？
          </AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel>{uiCopy.cancelRewind}</AlertDialogCancel>
          <AlertDialogAction
            variant="destructive"
            onClick={() => target && void rewindToMessage(store, sessionId, target)}
          >
            回退
          </AlertDialogAction>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
