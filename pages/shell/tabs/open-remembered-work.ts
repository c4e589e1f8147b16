// Opens a work that something else remembers, such as the run of a task or a workflow. It may have been deleted since.
import { atom } from "jotai";
import { toast } from "sonner";
import { reloadSessions } from "../../state/reload-sessions.ts";
import { sessionsByIdAtom } from "../../state/sessions.ts";
import { openTabAtom } from "./navigation.ts";

export const openRememberedWorkAtom = atom(null, async (get, set, sessionId: string, title?: string) => {
  const find = () => get(sessionsByIdAtom).get(sessionId);
  if (!find()) {
    await reloadSessions({ get, set }, { withArchived: true }).catch((error) =>
      console.error("[标签页] 读取工作失败:", error),
    );
  }
  const work = find();
  if (work) set(openTabAtom, { type: "agent", sessionId, title: title ?? work.title });
  else toast.error("该工作已不存在");
});
