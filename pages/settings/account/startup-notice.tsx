import { CircleAlert, X } from "lucide-react";
import { useState } from "react";
import { Button } from "../../ui/button.tsx";

/**
 * Shows a problem from the start of the program when the person is signed in, for example an invalid configuration of
 * models.
 */
export function StartupNotice({ text }: { text: string }) {
  const [isRead, setRead] = useState(false);
  if (isRead) return null;
  return (
    <div
      role="alert"
      className="no-drag fixed top-14 left-1/2 z-40 flex w-max max-w-[min(40rem,90vw)] -translate-x-1/2 items-start gap-2.5 rounded-lg border border-line bg-raised py-2 pr-2 pl-3.5 text-sm shadow-menu"
    >
      <CircleAlert aria-hidden className="mt-1.5 size-4 shrink-0 text-danger" />
      <p className="min-w-0 select-text break-words py-1">{text}</p>
      <Button variant="ghost" size="icon-sm" aria-label="知道了" onClick={() => setRead(true)}>
        <X />
      </Button>
    </div>
  );
}
