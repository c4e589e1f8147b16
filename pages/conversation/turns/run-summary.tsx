// The line above a turn that shows how long the run has been going on, or how long it took.
import { useAtomValue } from "jotai";
import { useEffect, useState } from "react";
import { ShimmerText } from "../../rendering/parts/status-lines.tsx";
import { sayDuration } from "../../rules/elapsed-time.ts";
import { Tooltip } from "../../ui/tooltip.tsx";
import type { TurnUsage } from "../messages/turn-blocks.ts";
import { shownRunAtomFamily } from "./shown-run.ts";

/**
 * Has its own timer, so that nothing else is rendered again. Without `countsFrom`, the time is counted from the first
 * rendering.
 */
export function RunningTimer({ sessionId }: { sessionId: string }) {
  const { isQuiet, countsFrom, waitsSince } = useAtomValue(shownRunAtomFamily(sessionId));
  const [elapsed, setElapsed] = useState(0);
  useEffect(() => {
    const start = countsFrom ?? Date.now();
    const update = () => setElapsed(Math.max(0, (waitsSince ?? Date.now()) - start));
    update();
    const timer = setInterval(update, 1000);
    return () => clearInterval(timer);
  }, [countsFrom, waitsSince]);
  if (isQuiet) return null;
  return (
    <p data-agent-running="" className="text-ink-soft text-xs leading-5 tabular-nums">
      <ShimmerText active>
        {waitsSince === undefined ? "正在执行" : "等你答复"}，用时 {sayDuration(elapsed)}
      </ShimmerText>
    </p>
  );
}

interface RunSummaryLineProps {
  durationMs: number;
  usage?: TurnUsage;
  completed?: boolean;
}

export function RunSummaryLine({ durationMs, usage, completed = true }: RunSummaryLineProps) {
  return (
    <Tooltip content={<RunFigures durationMs={durationMs} usage={usage} />} side="top" className="whitespace-pre-line">
      <p className="w-fit cursor-default text-ink-soft text-xs leading-5 tabular-nums">
        {completed && "已完成，"}用时 {sayDuration(durationMs)}
      </p>
    </Tooltip>
  );
}

/**
 * A separate component, so that it is only rendered when the tooltip opens: formatting the first number takes the
 * browser long.
 */
function RunFigures({ durationMs, usage }: RunSummaryLineProps) {
  return formatRunSummaryTooltip(durationMs, usage);
}

export function formatRunSummaryTooltip(durationMs: number, usage?: TurnUsage): string {
  const lines = [`耗时: ${sayDuration(durationMs)}`];
  if (usage) {
    const { inputTokens, outputTokens, cacheReadTokens = 0, cacheCreationTokens = 0 } = usage;
    const counts: [label: string, tokens: number][] = [
      ["输入", inputTokens - cacheReadTokens - cacheCreationTokens],
      ["输出", outputTokens],
      ["缓存写入", cacheCreationTokens],
      ["缓存读取", cacheReadTokens],
    ];
    for (const [label, tokens] of counts) if (tokens > 0) lines.push(`${label}: ${tokens.toLocaleString()}`);
  }
  return lines.join("\n");
}
