// Shows below the composer how much of the model's context is used, and lets the person compact it.
import { useAtomValue, useStore } from "jotai";
import { FoldVertical } from "lucide-react";
import { useEffect, useMemo, useState } from "react";
import type { RunState } from "../../../rules/run-state.ts";
import { sessionUsageAtomFamily } from "../../../state/runs.ts";
import { Button } from "../../../ui/button.tsx";
import { classNames } from "../../../ui/class-names.ts";
import { Popover, PopoverContent, PopoverTrigger } from "../../../ui/popover.tsx";
import { Spinner } from "../../../ui/spinner.tsx";
import { compactSession } from "../../controls/compact-context.ts";
import { sessionHistoryAtomFamily } from "../../history.ts";
import { isNewSessionAtomFamily } from "../../new-session.ts";
import { sessionAtomFamily } from "../../session.ts";
import { useModelChannelReload } from "../models/model-channel-reload.ts";
import { useHoverPopover } from "../models/use-hover-popover.ts";
import {
  type ContextUsage,
  formatTokenCount,
  readContextUsage,
  readStoredCounts,
  type TokenCounts,
} from "./context-usage.ts";
import { usePlanQuota } from "./plan-quota.ts";
import { PlanQuotaSection } from "./plan-quota-section.tsx";
import { UsageRow } from "./usage-row.tsx";

export function ContextUsageMeter({ sessionId }: { sessionId: string }) {
  const store = useStore();
  const state = useAtomValue(sessionUsageAtomFamily(sessionId));
  const { channel } = useAtomValue(sessionAtomFamily(sessionId));
  const counts = useLastCounts(sessionId, state);
  // A server on this computer only tells after an answer how much its model reads.
  useModelChannelReload(channel?.officialCloud?.loadsSlowly === true && !state.running);
  // The channel's value is preferred, because the core uses it to decide when to compact. The other value may be a
  // guess based on the model's name.
  const usage = readContextUsage({
    ...counts,
    contextWindow: channel?.officialCloud?.contextWindow || counts.contextWindow,
  });
  const isNewSession = useAtomValue(isNewSessionAtomFamily(sessionId));
  const [isArmed, setIsArmed] = useState(false);
  const popover = useHoverPopover(() => setIsArmed(false));
  const quota = usePlanQuota(channel, popover.isOpen);

  if (state.isCompacting) {
    return (
      <span role="status" className="flex h-6 items-center gap-1.5 px-1.5">
        <Spinner className="size-3.5" />
        正在压缩上下文
      </span>
    );
  }
  if (!usage && isNewSession) return null;
  const compact = () => {
    popover.onOpenChange(false);
    void compactSession(store, sessionId);
  };
  return (
    <>
      {usage?.cacheShare !== undefined && <span title="本次模型输入中命中的缓存比例">缓存 {usage.cacheShare}%</span>}
      <Popover open={popover.isOpen} onOpenChange={popover.onOpenChange}>
        <PopoverTrigger asChild>
          <button
            type="button"
            aria-label="上下文占用与手动压缩"
            aria-description={usage?.percent === undefined ? undefined : `${usage.percent}%`}
            className={classNames(
              "flex h-6 items-center gap-1.5 rounded-md px-1.5 hover:bg-hover hover:text-ink",
              usage?.isWarning && "text-waiting",
            )}
            {...popover.buttonEvents}
          >
            {usage ? <ContextUsageRing usage={usage} /> : <FoldVertical aria-hidden className="size-3.5" />}
            {`上下文 ${usage?.percent === undefined ? "—" : `${usage.percent}%`}${usage?.isEstimated ? "（预估）" : ""}`}
          </button>
        </PopoverTrigger>
        <PopoverContent
          side="top"
          className="flex w-auto min-w-55 max-w-80 flex-col gap-2 p-3 text-xs"
          {...popover.contentEvents}
        >
          <div className="flex flex-col gap-1">
            {usage ? <UsageRows usage={usage} /> : <UsageRow label="上下文用量" value="暂不可用" />}
          </div>
          {quota && <PlanQuotaSection quota={quota} />}
          <div className="border-line border-t pt-2">
            <CompactButton
              isBusy={state.running}
              isWarning={usage?.isWarning ?? false}
              isArmed={isArmed}
              onArm={setIsArmed}
              onCompact={compact}
            />
          </div>
        </PopoverContent>
      </Popover>
    </>
  );
}

/** Returns the current run's counts or, until there are any, the last known ones. */
function useLastCounts(sessionId: string, state: RunState): TokenCounts {
  const [last, setLast] = useState<TokenCounts>(state);
  const { messages } = useAtomValue(sessionHistoryAtomFamily(sessionId));
  const stored = useMemo(() => readStoredCounts(messages), [messages]);
  const isCounted = (state.inputTokens ?? 0) > 0;
  if (isCounted && last !== state) setLast(state);
  if (isCounted) return state;
  return last.inputTokens ? last : stored;
}

function UsageRows({ usage }: { usage: ContextUsage }) {
  const { input, output, cacheRead = 0, cacheWritten, window, percent, isWarning, isEstimated } = usage;
  if (isEstimated) {
    const share = percent === undefined ? "" : `（${percent}%）`;
    return <UsageRow label="压缩后" value={`预估 ${formatTokenCount(input)} tokens${share}`} emphasized />;
  }
  return (
    <>
      {output > 0 && <UsageRow label="输出" value={output.toLocaleString()} />}
      {cacheWritten > 0 && <UsageRow label="缓存写入" value={cacheWritten.toLocaleString()} />}
      {cacheRead > 0 && <UsageRow label="缓存读取" value={cacheRead.toLocaleString()} />}
      {window && (
        <>
          <UsageRow label="上下文" value={`${formatTokenCount(input)} / ${formatTokenCount(window)}`} emphasized />
          <UsageRow label="占用" value={`${percent}%`} emphasized={isWarning} />
        </>
      )}
    </>
  );
}

const RADIUS = 6;

function ContextUsageRing({ usage: { input, window } }: { usage: ContextUsage }) {
  const share = window ? Math.min(1, input / window) : 0;
  return (
    <svg aria-hidden="true" viewBox="0 0 16 16" className="size-3.5 -rotate-90" fill="none" strokeWidth="2.5">
      <circle cx="8" cy="8" r={RADIUS} stroke="currentColor" strokeOpacity={0.25} />
      <circle cx="8" cy="8" r={RADIUS} stroke="currentColor" pathLength={1} strokeDasharray={`${share} 1`} />
    </svg>
  );
}

interface CompactButtonProps {
  isBusy: boolean;
  isWarning: boolean;
  /** The button was pressed once, and has to be pressed again to confirm. */
  isArmed: boolean;
  onArm(isArmed: boolean): void;
  onCompact(): void;
}

const CONFIRM_MS = 3000;

function CompactButton({ isBusy, isWarning, isArmed, onArm, onCompact }: CompactButtonProps) {
  useEffect(() => {
    if (!isArmed) return;
    const timer = setTimeout(() => onArm(false), CONFIRM_MS);
    return () => clearTimeout(timer);
  }, [isArmed, onArm]);
  const variant = isArmed ? "destructive" : "outline";
  return (
    <Button
      variant={variant}
      size="sm"
      disabled={isBusy}
      onClick={isArmed ? onCompact : () => onArm(true)}
      className={classNames(
        "w-full",
        isWarning && !isArmed && "border-transparent bg-waiting text-page hover:bg-waiting/90",
      )}
    >
      <FoldVertical />
      {isBusy ? "对话进行中" : isArmed ? "再次点击确认压缩" : "手动压缩"}
    </Button>
  );
}
