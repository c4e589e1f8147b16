// Opens a session that something else remembers, such as the run of a task or a workflow. It may have been deleted
// since.
import { atom } from "jotai";
import { toast } from "sonner";
import { sessionsByIdAtom } from "./sessions.ts";
import { openTabAtom } from "./tab-navigation.ts";

export const openRememberedSessionAtom = atom(null, (get, set, sessionId: string, title?: string) => {
  const session = get(sessionsByIdAtom).get(sessionId);
  if (session) set(openTabAtom, { type: "agent", sessionId, title: title ?? session.title });
  else toast.error("该工作已不存在");
});
