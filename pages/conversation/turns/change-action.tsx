// A button below a message that changes the conversation from there. It is disabled while a run is in progress or
// interrupted, because the core would refuse the change.
import { type ReactNode, use } from "react";
import { MessageAction } from "../../rendering/parts/message-frame.tsx";
import { SessionBusyContext } from "../session-busy.ts";

interface ChangeActionProps {
  label: string;
  /** Whether the button can be used even during a run. */
  isAlwaysFree?: boolean;
  onClick(): void;
  children: ReactNode;
}

/** Only the button depends on the run, so that the rest of the message isn't rendered again. */
export function ChangeAction({ label, isAlwaysFree = false, onClick, children }: ChangeActionProps) {
  const isLocked = use(SessionBusyContext) && !isAlwaysFree;
  return (
    <MessageAction tooltip={isLocked ? "请先停止当前任务" : label} label={label} disabled={isLocked} onClick={onClick}>
      {children}
    </MessageAction>
  );
}
