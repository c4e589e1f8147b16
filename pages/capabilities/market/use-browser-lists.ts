// Loads the installed skills and applications together with the market's, and provides the actions that change them.
import type { LibrarySkillView } from "@velmora/shared/types/skill-library.ts";
import { useState } from "react";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { useLiveLoad } from "../../state/use-load.ts";
import { useBusy } from "../../ui/use-busy.ts";
import { listMcpConfigRows, type McpConfigRow } from "../mcp/mcp-scopes.ts";
import type { Outcome } from "../parts/states.tsx";
import type { CatalogItem } from "./catalog-items.ts";

const LOADS: Record<CatalogItem["kind"], () => Promise<{ library?: LibrarySkillView[]; rows?: McpConfigRow[] }>> = {
  skills: async () => ({ library: await pageBridge.agentMarket.listLibrary() }),
  connections: async () => ({ rows: await listMcpConfigRows() }),
};

export type BrowserLists = ReturnType<typeof useBrowserLists>;

export function useBrowserLists(kind: CatalogItem["kind"], reloadMarket: () => Promise<void>) {
  const { data, failure, loading, reload } = useLiveLoad(LOADS[kind]);
  const [outcome, setOutcome] = useState<Outcome>({});
  const [busy, run] = useBusy();

  const reloadAll = async (notice?: string) => {
    await Promise.all([reloadMarket(), reload()]);
    setOutcome({ notice });
  };
  return {
    library: data?.library ?? [],
    rows: data?.rows ?? [],
    loading,
    isFirstLoad: !data && !failure,
    busy,
    notice: outcome.notice,
    actionError: outcome.error,
    error: outcome.error ?? (failure ? getIpcErrorMessage(failure, "读取能力失败，请刷新重试。") : undefined),
    /** Reloads both the market and the installed items, and then shows the notice. */
    reloadAll,
    /** Runs one action at a time. Never rejects. */
    act: (request: () => Promise<unknown>, notice: string) =>
      run(async () => {
        setOutcome({});
        try {
          await request();
          await reloadAll(notice);
        } catch (error) {
          setOutcome({ error: getIpcErrorMessage(error, "操作失败，请重试。") });
        }
      }),
  };
}
