// A group of steps in a turn, as a line that describes what is happening. It expands to the steps.
import type { ContentBlock } from "@velmora/shared/types/agent-message.ts";
import { Brain, ChevronRight, type LucideIcon, MessageSquareText } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { GradualPart } from "../../../rendering/list/gradual-row.tsx";
import { useMessageList } from "../../../rendering/list/message-list-scroller.tsx";
import { ShimmerText } from "../../../rendering/parts/status-lines.tsx";
import { formatToolLabel, getToolIcon } from "../../../rendering/tools/tool-faces.ts";
import { classNames } from "../../../ui/class-names.ts";
import { Tooltip } from "../../../ui/tooltip.tsx";
import { type Ending, isAtWork } from "../../messages/ending.ts";
import { useToolResults } from "../../messages/tool-results.ts";
import type { IndexedBlock } from "../../messages/turn-blocks.ts";
import { useProcessExpansion } from "./process-expansion.ts";
import { countFailures, describeProcessGroup, getProcessGroupTitle } from "./process-title.ts";

const SHOWN_TOOLS = 4;
const CLOSING_MS = 500;

interface ProcessGroupProps {
  items: IndexedBlock[];
  /** The key under which it is stored whether the group is expanded. */
  expansionKey: string;
  /** How the turn has ended. Undefined if it has gone on with another group. */
  ending: Ending | undefined;
  /** Whether the group is the last part of the turn. */
  isLast: boolean;
  renderBlock(item: IndexedBlock): ReactNode;
}

export function ProcessGroup({ expansionKey, ending, isLast, renderBlock, ...group }: ProcessGroupProps) {
  const [isExpanded, setExpanded] = useProcessExpansion(expansionKey);
  const findResult = useToolResults();
  const { stopScroll } = useMessageList();
  // Some models hide what they think.
  const items = group.items.filter(({ block }) => block.type !== "thinking" || block.thinking);
  const blocks = items.map(({ block }) => block);
  // If the run goes on below, the agent ends its present step first.
  const isInStep = blocks.some((block) => block.type === "tool_use" && !findResult(block.id));
  const isStreaming = ending === "working" || (isAtWork(ending) && isInStep);
  // While the turn is live, failures aren't counted, because the agent may still correct them.
  const failures = isStreaming ? 0 : countFailures(blocks, findResult);
  if (items.length === 0 && !(isStreaming && isLast)) return null;
  const Sign = isStreaming || blocks.some(({ type }) => type === "thinking") ? Brain : MessageSquareText;
  const toggle = () => {
    // Stops following the end of the list, so that the group expands downwards and the reader's position stays the
    // same.
    if (!isExpanded && !isStreaming) stopScroll();
    setExpanded(!isExpanded);
  };
  return (
    <div>
      <Tooltip content={describeProcessGroup(blocks)}>
        <button
          type="button"
          data-agent-process-trigger=""
          aria-expanded={isExpanded}
          onClick={toggle}
          className="-ml-2 flex h-8 w-[calc(100%+--spacing(2))] min-w-0 items-center gap-2 rounded-md px-2 text-left text-ink-soft text-sm hover:bg-hover/60"
        >
          <ChevronRight
            aria-hidden
            className={classNames("size-3.5 shrink-0 transition-[rotate]", isExpanded && "rotate-90")}
          />
          {!blocks.some(({ type }) => type === "tool_use") && <Sign aria-hidden className="size-3.5 shrink-0" />}
          <ShimmerText active={isStreaming && isLast} className="truncate">
            {getProcessGroupTitle(blocks, findResult, isStreaming)}
          </ShimmerText>
          {failures > 0 && <span className="shrink-0 text-danger">其中 {failures} 项未成功</span>}
          <ToolSigns blocks={blocks} />
        </button>
      </Tooltip>
      <Collapsible isOpen={isExpanded}>
        <GroupContent items={items} isStreaming={isStreaming} isLast={isLast} renderBlock={renderBlock} />
      </Collapsible>
    </div>
  );
}

function ToolSigns({ blocks }: { blocks: ContentBlock[] }) {
  const names = [...new Set(blocks.flatMap((block) => (block.type === "tool_use" ? [block.name] : [])))];
  const hidden = names.length - SHOWN_TOOLS;
  return (
    <span className="ml-auto flex shrink-0 items-center gap-1.5">
      {names.slice(0, SHOWN_TOOLS).map((name) => {
        const Icon = getToolIcon(name);
        return <Icon key={name} role="img" aria-label={formatToolLabel(name)} className="size-3.5 opacity-60" />;
      })}
      {hidden > 0 && <span className="text-xs tabular-nums">+{hidden}</span>}
    </span>
  );
}

/** Expands immediately, and collapses with an animation. After that, the content is removed. */
function Collapsible({ isOpen, children }: { isOpen: boolean; children: ReactNode }) {
  const [isMounted, setMounted] = useState(isOpen);
  useEffect(() => {
    if (isOpen) {
      setMounted(true);
      return;
    }
    const timer = setTimeout(() => setMounted(false), CLOSING_MS);
    return () => clearTimeout(timer);
  }, [isOpen]);
  if (!isOpen && !isMounted) return null;
  return (
    <div
      data-agent-history-selection-excluded={isOpen ? undefined : "true"}
      className={classNames(
        "grid",
        isOpen ? "grid-rows-[1fr] animate-appear" : "grid-rows-[0fr] opacity-0 transition-[grid-template-rows,opacity]",
      )}
      style={isOpen ? undefined : { transitionDuration: `${CLOSING_MS}ms` }}
    >
      <div className="min-h-0 overflow-hidden">{children}</div>
    </div>
  );
}

/** This number of steps at the beginning and at the end is rendered immediately, all others later. */
const AT_ONCE = 30;

type GroupContentProps = Pick<ProcessGroupProps, "items" | "isLast" | "renderBlock"> & { isStreaming: boolean };

/** What the agent has said between two steps, and what it has only thought. */
const CARDS: Partial<Record<IndexedBlock["block"]["type"], { label: string; Icon: LucideIcon }>> = {
  text: { label: "过程说明", Icon: MessageSquareText },
  thinking: { label: "思考过程", Icon: Brain },
};

/** Adjacent texts are shown together in one card. */
function GroupContent({ items, isStreaming, isLast, renderBlock }: GroupContentProps) {
  const runs: IndexedBlock[][] = [];
  for (const item of items) {
    const run = runs.at(-1);
    if (run && item.block.type in CARDS && run[0]!.block.type === item.block.type) run.push(item);
    else runs.push([item]);
  }
  const current = isStreaming && isLast ? items.at(-1) : undefined;
  const render = (item: IndexedBlock) => (
    <div key={item.index} className={classNames(isStreaming && item !== current && "opacity-70")}>
      {renderBlock(item)}
    </div>
  );
  return (
    <div className="ml-1.5 flex flex-col gap-0.5 border-line border-l py-1 pl-4">
      {runs.map((run, place) => (
        <GradualPart key={run[0]!.index} isUrgent={place < AT_ONCE || place >= runs.length - AT_ONCE}>
          <Card {...CARDS[run[0]!.block.type]}>{run.map(render)}</Card>
        </GradualPart>
      ))}
    </div>
  );
}

function Card({ label, Icon, children }: { label?: string; Icon?: LucideIcon; children: ReactNode }) {
  if (!Icon) return children;
  return (
    <section data-agent-process-thinking-card="" className="my-1">
      <p data-agent-process-thinking-label="" className="flex items-center gap-1.5 px-2 pb-1 text-ink-soft text-xs">
        <Icon aria-hidden className="size-3.5" />
        {label}
      </p>
      <div className="rounded-lg border border-line border-dashed px-3 py-1.5 text-ink-soft [&_.markdown]:text-sm">
        {children}
      </div>
    </section>
  );
}
