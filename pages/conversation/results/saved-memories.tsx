// What the agent has saved in the personal memory during a turn. It holds for every later work, so the person sees it
// without unfolding the steps. A click opens the memory, where it can be changed.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { useSetAtom } from "jotai";
import { Brain } from "lucide-react";
import { memo, useMemo } from "react";
import { openPreferencesAtom } from "../../state/navigation.ts";
import { collectSavedMemories } from "./memory-results.ts";

export const SavedMemories = memo(({ turnMessages }: { turnMessages: SDKMessage[] }) => {
  const saved = useMemo(() => collectSavedMemories(turnMessages), [turnMessages]);
  const openPreferences = useSetAtom(openPreferencesAtom);
  return saved.map((content) => (
    <button
      key={content}
      type="button"
      title="以后的每项工作都会知道这一条。点击可以查看和修改"
      onClick={() => openPreferences("general", "memory")}
      className="mt-1 flex w-fit max-w-full items-start gap-1.5 rounded-md bg-accent/10 px-2 py-1 text-left text-accent text-xs hover:bg-accent/15"
    >
      <Brain aria-hidden className="mt-0.5 size-3 shrink-0" />
      <span className="wrap-anywhere">已存入个人记忆：{content}</span>
    </button>
  ));
});
