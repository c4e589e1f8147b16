// A dialog that asks for confirmation. The caller closes it when the action has finished.
import type { ReactNode } from "react";
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from "./alert-dialog.tsx";
import { Button } from "./button.tsx";
import { useBusy } from "./use-busy.ts";

interface ConfirmDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  title: ReactNode;
  description?: ReactNode;
  /** Longer content, shown instead of the description. */
  children?: ReactNode;
  confirmLabel?: string;
  cancelLabel?: string;
  loadingLabel?: string;
  onConfirm: () => unknown;
  /** While the action is running, the buttons are disabled and the dialog can't be closed. */
  loading?: boolean;
  variant?: "destructive" | "default";
}

export function ConfirmDialog({
  open,
  onOpenChange,
  title,
  description,
  children,
  confirmLabel = "确认",
  cancelLabel = "取消",
  loadingLabel = confirmLabel,
  onConfirm,
  loading = false,
  variant = "destructive",
}: ConfirmDialogProps) {
  const body = children ?? description;
  return (
    <AlertDialog open={open} onOpenChange={(next) => loading || onOpenChange(next)}>
      <AlertDialogContent className="max-w-md" {...(body ? {} : { "aria-describedby": undefined })}>
        <AlertDialogHeader>
          <AlertDialogTitle>{title}</AlertDialogTitle>
          {body && (
            <AlertDialogDescription asChild>
              <div className="wrap-anywhere whitespace-pre-line">{body}</div>
            </AlertDialogDescription>
          )}
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel disabled={loading}>{cancelLabel}</AlertDialogCancel>
          <Button variant={variant} disabled={loading} onClick={() => onConfirm()}>
            {loading ? loadingLabel : confirmLabel}
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}

interface QuestionProps extends Omit<ConfirmDialogProps, "open" | "onOpenChange" | "loading"> {
  onConfirm: () => Promise<unknown>;
  onCancel: () => void;
}

/** A confirmation dialog that is open as long as it is mounted, and disabled while the action is running. */
export function Question({ onConfirm, onCancel, ...props }: QuestionProps) {
  const [busy, run] = useBusy();
  return <ConfirmDialog open loading={busy} onOpenChange={onCancel} onConfirm={() => run(onConfirm)} {...props} />;
}
