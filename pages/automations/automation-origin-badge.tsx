// The badge of a message that was sent by a scheduled task. A click opens the task.
import { atom, useSetAtom } from "jotai";
import { CalendarClock } from "lucide-react";
import { automationsAtom, editAutomationAtom } from "../state/automations.ts";
import { mainViewAtom } from "../state/navigation.ts";
import { sessionsByIdAtom } from "../state/sessions.ts";
import { activeSessionIdAtom } from "../state/tabs.ts";

const editTaskOfSessionAtom = atom(null, (get, set) => {
  const session = get(sessionsByIdAtom).get(get(activeSessionIdAtom) ?? "");
  const task = get(automationsAtom).find(({ id }) => id === session?.sourceAutomationId);
  if (!task || session?.sourceDelegationId) return;
  set(mainViewAtom, "conversations");
  set(editAutomationAtom, task);
});

export function AutomationOriginBadge() {
  const editTask = useSetAtom(editTaskOfSessionAtom);
  return (
    <button
      type="button"
      title="来自Velmora定时任务，点击查看设置"
      onClick={editTask}
      className="flex items-center gap-1 rounded transition-colors hover:text-accent"
    >
      <CalendarClock aria-hidden className="size-3" />
      来自Velmora定时任务
    </button>
  );
}
