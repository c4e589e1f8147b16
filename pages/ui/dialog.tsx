import { X } from "lucide-react";
import { Dialog as Kit } from "radix-ui";
import type { ComponentProps } from "react";
import { Button } from "./button.tsx";
import { classNames } from "./class-names.ts";
import { useFocusReturn } from "./focus-return.ts";
import { TypedForms, useClosing } from "./stays-open.ts";

export const Dialog = Kit.Root;
export const DialogTrigger = Kit.Trigger;

export const OVERLAY =
  "fixed inset-0 z-100 bg-shade data-[state=open]:animate-appear data-[state=closed]:animate-vanish";

// Centred by its margins. A translation would be overridden by the animation, and would blur lines by half a pixel.
export const DIALOG_BOX = [
  "no-drag fixed inset-x-0 top-0 bottom-[calc(2*var(--dialog-lift))] z-100 m-auto h-fit w-[calc(100vw-2rem)] max-w-lg",
  "max-h-[calc(100vh-2rem-2*var(--dialog-lift))] overflow-y-auto rounded-xl border border-line bg-raised p-6 text-ink shadow-dialog",
  "data-[state=open]:animate-rise data-[state=closed]:animate-vanish focus-visible:outline-none",
];

interface DialogContentProps extends ComponentProps<typeof Kit.Content> {
  hideClose?: boolean;
}

export function DialogContent({ className, children, hideClose = false, ...props }: DialogContentProps) {
  const { forms, handlers } = useClosing();
  return (
    <Kit.Portal>
      <Kit.Overlay className={OVERLAY} />
      <Kit.Content className={classNames(DIALOG_BOX, className)} {...handlers} {...props} {...useFocusReturn(props)}>
        <TypedForms value={forms}>{children}</TypedForms>
        {!hideClose && <DialogCloseButton />}
      </Kit.Content>
    </Kit.Portal>
  );
}

/** The close button in the corner. A dialog that needs another label sets `hideClose` and renders the button itself. */
export function DialogCloseButton({ label = "关闭对话框", disabled }: { label?: string; disabled?: boolean }) {
  return (
    <Kit.Close asChild>
      <Button variant="ghost" size="icon-sm" className="absolute top-4 right-4" disabled={disabled}>
        <X />
        <span className="sr-only">{label}</span>
      </Button>
    </Kit.Close>
  );
}

export function DialogHeader({ className, ...props }: ComponentProps<"div">) {
  return <div className={classNames("mb-4 flex flex-col gap-1.5 pr-8", className)} {...props} />;
}

/**
 * Shows buttons next to each other on the right side. In a narrow window, they are placed below each other, with the
 * main one first.
 */
export function DialogFooter({ className, ...props }: ComponentProps<"div">) {
  return (
    <div className={classNames("mt-6 flex flex-col-reverse gap-2 sm:flex-row sm:justify-end", className)} {...props} />
  );
}

export function DialogTitle({ className, ...props }: ComponentProps<typeof Kit.Title>) {
  return <Kit.Title className={classNames("font-semibold text-base text-ink", className)} {...props} />;
}

export function DialogDescription({ className, ...props }: ComponentProps<typeof Kit.Description>) {
  return <Kit.Description className={classNames("text-ink-soft text-sm", className)} {...props} />;
}
