import { useAtom } from "jotai";
import { lazy, Suspense } from "react";
import { uiCopy } from "../../rules/ui-copy.ts";
import { environmentDialogOpenAtom } from "../../state/environment.ts";
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from "../../ui/dialog.tsx";

const EnvironmentCheckPanel = lazy(async () => ({
  default: (await import("./environment-check-panel.tsx")).EnvironmentCheckPanel,
}));

/**
 * The dialog that opens when a message was refused because no shell is installed. The computer is checked again each
 * time.
 */
export function EnvironmentDialog() {
  const [isOpen, setOpen] = useAtom(environmentDialogOpenAtom);
  return (
    <Dialog open={isOpen} onOpenChange={setOpen}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{uiCopy.environmentTitle}</DialogTitle>
          <DialogDescription>检查并修复Velmora运行所需的 Windows 本地环境</DialogDescription>
        </DialogHeader>
        <Suspense>
          <EnvironmentCheckPanel autoDetectOnMount={isOpen} />
        </Suspense>
      </DialogContent>
    </Dialog>
  );
}
