// A tool call of a reply, as a row that expands to the call's result.
import { ChevronRight, CircleX } from "lucide-react";
import { useState } from "react";
import { classNames } from "../../ui/class-names.ts";
import { Spinner } from "../../ui/spinner.tsx";
import { getToolIcon } from "./tool-faces.ts";
import { ToolFilePreviewLink } from "./tool-file-preview-link.tsx";
import { getToolInputPath, shownToolName, type ToolInput } from "./tool-input.ts";
import { ToolResultContent } from "./tool-result-content.tsx";
import { getToolCallTitle } from "./tool-titles.ts";

interface ToolActivityItemProps {
  toolName: string;
  input: ToolInput;
  result?: string;
  isError?: boolean;
  isCompleted: boolean;
  /** Lets the row slide in. The first rows of a list appear one after another. */
  animate?: boolean;
  index?: number;
}

const FILE_TOOLS = ["Read", "Edit", "Write"];
const DELAYED_ROWS = 10;
const DELAY_MS = 30;

export function ToolActivityItem(props: ToolActivityItemProps) {
  const { toolName, input, result, isError = false, isCompleted, animate = false, index = 0 } = props;
  const [isOpen, setIsOpen] = useState(false);
  const { label, loadingLabel } = getToolCallTitle(toolName, input);
  const Icon = getToolIcon(toolName);
  const hasFile = isCompleted && FILE_TOOLS.includes(shownToolName(toolName));
  return (
    <div
      className={classNames(animate && "animate-slide-in")}
      style={animate && index < DELAYED_ROWS ? { animationDelay: `${index * DELAY_MS}ms` } : undefined}
    >
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
        className="group flex h-8 w-full min-w-0 items-center gap-2 rounded-md px-2 text-left text-ink-soft text-sm hover:bg-hover/60"
      >
        {!isCompleted && <Spinner className="size-3.5" />}
        {isCompleted && isError && <CircleX role="img" aria-label="失败" className="size-3.5 shrink-0 text-danger" />}
        <Icon aria-hidden className="size-3.5 shrink-0" />
        <span className="truncate">{isCompleted ? label : loadingLabel}</span>
        <ChevronRight
          aria-hidden
          className={classNames(
            "size-3.5 shrink-0 transition-[rotate,opacity]",
            isOpen ? "rotate-90" : "opacity-0 group-hover:opacity-100 group-focus-visible:opacity-100",
          )}
        />
        {hasFile && <ToolFilePreviewLink filePath={getToolInputPath(input)} />}
      </button>
      {isOpen && result !== undefined && (
        <div className="mt-1 mb-2 ml-3.5 border-line border-l pl-4">
          <ToolResultContent toolName={toolName} input={input} result={result} isError={isError} />
        </div>
      )}
    </div>
  );
}
