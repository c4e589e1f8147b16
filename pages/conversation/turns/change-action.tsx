// A button below a message that changes the conversation from there: as long as a run is under way or waits to be
// continued, the core would refuse that.
import { type ReactNode, use } from "react";
import { MessageAction } from "../../rendering/parts/message-frame.tsx";
import { SessionBusyContext } from "../session-busy.ts";

interface ChangeActionProps {
  label: string;
  /** The run doesn't matter here. */
  isAlwaysFree?: boolean;
  onClick(): void;
  children: ReactNode;
}

/** Only the button depends on the run, so the rest of the message needn't be drawn again. */
export function ChangeAction({ label, isAlwaysFree = false, onClick, children }: ChangeActionProps) {
  const isLocked = use(SessionBusyContext) && !isAlwaysFree;
  return (
    <MessageAction tooltip={isLocked ? "请先停止当前任务" : label} label={label} disabled={isLocked} onClick={onClick}>
      {children}
    </MessageAction>
  );
}
