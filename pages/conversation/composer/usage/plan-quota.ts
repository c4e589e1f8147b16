// The remaining quota of a subscription, for model channels that have one.
import { PROVIDER_DEFAULT_URLS } from "@velmora/shared/config/model-providers.ts";
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";
import { useEffect, useState } from "react";
import { getIpcErrorMessage } from "../../../rules/errors.ts";

export interface PlanQuotaWindow {
  type: string;
  label: string;
  remainingPercent: number;
  /** Shown instead of the percentage. */
  remainingLabel?: string;
  /** Epoch milliseconds. */
  resetAt?: number;
  /** Whether to show a progress bar. True by default. */
  showProgress?: boolean;
}

export interface PlanQuota {
  supported: boolean;
  windows: PlanQuotaWindow[];
  /** Epoch milliseconds. */
  updatedAt: number;
  message?: string;
  planName?: string;
}

const PROVIDERS_WITH_PLANS = [
  "deepseek",
  "kimi-coding",
  "minimax",
  "zhipu",
  "zhipu-coding",
  "zhipu-coding-team",
  "openai-codex",
];

function isPlanQuotaChannel(channel: ModelChannel | undefined): channel is ModelChannel {
  if (!channel) return false;
  return (
    PROVIDERS_WITH_PLANS.includes(channel.provider) || channel.baseUrl.includes(PROVIDER_DEFAULT_URLS["kimi-coding"])
  );
}

const LIFETIME_MS = { supported: 60_000, unsupported: 15_000 };

/** The key consists of the channel's id and the time of its last change. */
const reads = new Map<string, { quota: Promise<PlanQuota>; settled?: PlanQuota }>();

/** Returns the quota, which is cached for a short time. Never rejects: an error is returned as a message. */
function readModelChannelPlanQuota(channelId: string, channelUpdatedAt: number): Promise<PlanQuota> {
  const key = `${channelId}:${channelUpdatedAt}`;
  const known = reads.get(key);
  if (known && !isOutdated(known.settled)) return known.quota;
  const read: { quota: Promise<PlanQuota>; settled?: PlanQuota } = {
    quota: pageBridge.getChannelPlanQuota(channelId).catch((error) => ({
      supported: false,
      windows: [],
      updatedAt: Date.now(),
      message: getIpcErrorMessage(error, "订阅额度查询失败"),
    })),
  };
  reads.set(key, read);
  return read.quota.then((quota) => {
    read.settled = quota;
    return quota;
  });
}

function isOutdated(quota: PlanQuota | undefined): boolean {
  return (
    quota !== undefined &&
    Date.now() - quota.updatedAt >= (quota.supported ? LIFETIME_MS.supported : LIFETIME_MS.unsupported)
  );
}

/** Reads the quota whenever the person opens its display. Until the answer arrives, the last one is shown. */
export function usePlanQuota(channel: ModelChannel | undefined, isLooking: boolean): PlanQuota | undefined {
  const [read, setRead] = useState<{ channelId: string; quota: PlanQuota }>();
  const { id: channelId, updatedAt } = isPlanQuotaChannel(channel) ? channel : {};
  useEffect(() => {
    if (!isLooking || channelId === undefined || updatedAt === undefined) return;
    let isWanted = true;
    readModelChannelPlanQuota(channelId, updatedAt).then((quota) => isWanted && setRead({ channelId, quota }));
    return () => {
      isWanted = false;
    };
  }, [isLooking, channelId, updatedAt]);
  return read && read.channelId === channelId ? read.quota : undefined;
}
