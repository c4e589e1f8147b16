// Opens a work that something else remembers, such as the run of a task or a workflow. It may have been deleted since.
import { atom } from "jotai";
import { toast } from "sonner";
import { sessionsByIdAtom } from "./sessions.ts";
import { openTabAtom } from "./tab-navigation.ts";

export const openRememberedWorkAtom = atom(null, (get, set, sessionId: string, title?: string) => {
  const work = get(sessionsByIdAtom).get(sessionId);
  if (work) set(openTabAtom, { type: "agent", sessionId, title: title ?? work.title });
  else toast.error("该工作已不存在");
});
