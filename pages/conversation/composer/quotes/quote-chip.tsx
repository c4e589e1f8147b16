import { Quote, X } from "lucide-react";
import { baseName } from "../../../rules/paths.ts";
import { classNames } from "../../../ui/class-names.ts";

interface QuoteChipProps {
  text: string;
  filePath?: string;
  /** The source of the text, if it isn't a file. */
  sourceLabel?: string;
  onRemove(): void;
  className?: string;
}

/** A selected text that will be sent with the next message. */
export function QuoteChip({ text, filePath = "", sourceLabel, onRemove, className }: QuoteChipProps) {
  return (
    <div
      className={classNames(
        "group/quote relative flex max-w-80 gap-2 rounded-lg border border-line bg-page px-2.5 py-1.5 text-xs",
        className,
      )}
    >
      <Quote aria-hidden className="mt-0.5 size-3.5 shrink-0 text-accent" />
      <div className="min-w-0">
        <p className="line-clamp-2 break-all">{text.replace(/\s+/g, " ").trim()}</p>
        <p className="truncate text-ink-soft">{sourceLabel ?? baseName(filePath)}</p>
      </div>
      <button
        type="button"
        aria-label="移除引用"
        onClick={(event) => {
          event.stopPropagation();
          onRemove();
        }}
        className="absolute -top-1.5 -right-1.5 grid size-4.5 place-items-center rounded-full bg-ink text-page opacity-0 focus-visible:opacity-100 group-hover/quote:opacity-100"
      >
        <X aria-hidden className="size-3" />
      </button>
    </div>
  );
}
