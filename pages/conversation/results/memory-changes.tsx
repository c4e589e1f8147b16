// What the agent has changed in the personal memory during a turn. It holds for every later work, so the person sees it
// without unfolding the steps. A click opens the memory, where it can be changed.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { describeMemoryChanges } from "@velmora/shared/utils/memory-changes.ts";
import { useSetAtom } from "jotai";
import { Brain } from "lucide-react";
import { memo, useMemo } from "react";
import { openPreferencesAtom } from "../../state/navigation.ts";

export const MemoryChanges = memo(({ turnMessages }: { turnMessages: SDKMessage[] }) => {
  const changes = useMemo(() => describeMemoryChanges(turnMessages), [turnMessages]);
  const openPreferences = useSetAtom(openPreferencesAtom);
  return changes.map((change) => (
    <button
      key={change}
      type="button"
      title="个人记忆对以后的每项工作都有效。点击可以查看和修改"
      onClick={() => openPreferences("general", "memory")}
      className="mt-1 flex w-fit max-w-full items-start gap-1.5 rounded-md bg-accent/10 px-2 py-1 text-left text-accent text-xs hover:bg-accent/15"
    >
      <Brain aria-hidden className="mt-0.5 size-3 shrink-0" />
      <span className="wrap-anywhere">{change}</span>
    </button>
  ));
});
