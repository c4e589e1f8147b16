import type { MarketInstallResult, MarketView } from "@velmora/shared/types/market.ts";
import { useState } from "react";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import type { Outcome } from "../parts/states.tsx";
import { summarizeMarketAddResult } from "./market-texts.ts";

export interface TemplateAdding {
  /** The key of the button whose action is in progress. */
  busyKey?: string;
  /** Whether adding is disabled at the moment. */
  isLocked: boolean;
  outcome: Outcome;
  setOutcome(outcome: Outcome): void;
  /** Returns undefined if it failed. */
  add(key: string, templateIds: string[]): Promise<MarketInstallResult | undefined>;
}

export const addKey = (templateId: string): string => `add:${templateId}`;

/** Adds specialists from the market's templates, one action at a time. */
export function useTemplateAdding(market: MarketView, reloadMarket: () => Promise<void>): TemplateAdding {
  const [busyKey, setBusyKey] = useState<string>();
  const [outcome, setOutcome] = useState<Outcome>({});
  return {
    busyKey,
    isLocked: busyKey !== undefined || !market.libraryReady,
    outcome,
    setOutcome,
    async add(key, templateIds) {
      setBusyKey(key);
      setOutcome({});
      try {
        const result = await pageBridge.agentMarket.addMarketAgents(templateIds);
        setOutcome({ notice: summarizeMarketAddResult(result) });
        await reloadMarket();
        return result;
      } catch (error) {
        setOutcome({ error: getIpcErrorMessage(error, "操作失败，请重试。") });
        return undefined;
      } finally {
        setBusyKey(undefined);
      }
    },
  };
}
