// A table of contents beside a document. It highlights the current heading, and scrolls to a heading on a click.
import { PanelLeftClose } from "lucide-react";
import { type RefObject, useEffect, useRef } from "react";
import { uiCopy } from "../../rules/ui-copy.ts";
import { Button } from "../../ui/button.tsx";
import { classNames } from "../../ui/class-names.ts";
import { type DocumentHeading, useActiveHeading, useDocumentHeadings } from "./document-headings.ts";

interface DocumentOutlineProps {
  /** The element that scrolls. */
  containerRef: RefObject<HTMLElement | null>;
  /** The outline is updated whenever this changes. */
  contentKey: string;
  enabled: boolean;
  onOpenChange?: (open: boolean) => void;
}

export function DocumentOutline({ containerRef, contentKey, enabled, onOpenChange }: DocumentOutlineProps) {
  const headings = useDocumentHeadings(containerRef, contentKey, enabled);
  const activeId = useActiveHeading(containerRef, headings);
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (activeId) list.current?.querySelector("[aria-current]")?.scrollIntoView({ block: "nearest" });
  }, [activeId]);
  if (!enabled) return null;

  const topLevel = Math.min(...headings.map(({ level }) => level));
  const goTo = ({ element }: DocumentHeading) => {
    const container = containerRef.current;
    if (!container) return;
    const offset = element.getBoundingClientRect().top - container.getBoundingClientRect().top + container.scrollTop;
    container.scrollTo({ top: Math.max(0, offset - 8), behavior: "smooth" });
  };
  return (
    <nav
      aria-label="文档目录"
      data-velmora-find-ignore
      className="flex min-h-0 w-48 shrink-0 flex-col border-line border-r"
    >
      <div className="flex h-10 shrink-0 items-center justify-between pr-1.5 pl-4 text-ink-soft text-xs">
        {uiCopy.outlineTitle}
        {onOpenChange && (
          <Button
            variant="ghost"
            size="icon-sm"
            title="收起目录"
            aria-label="收起目录"
            onClick={() => onOpenChange(false)}
          >
            <PanelLeftClose />
          </Button>
        )}
      </div>
      <div ref={list} className="min-h-0 flex-1 overflow-y-auto px-1.5 pb-3">
        {headings.map((heading, index) => (
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: ids that the document itself contains may not be unique
            key={index}
            type="button"
            title={heading.text}
            aria-current={heading.id === activeId ? "location" : undefined}
            onClick={() => goTo(heading)}
            style={{ paddingLeft: (heading.level - topLevel) * 12 + 8 }}
            className={classNames(
              "block h-7 w-full truncate rounded-r-md border-l-2 pr-2 text-left text-[13px] hover:bg-hover focus-visible:-outline-offset-2",
              heading.id === activeId ? "border-accent font-semibold text-ink" : "border-transparent text-ink-soft",
            )}
          >
            {heading.text}
          </button>
        ))}
      </div>
    </nav>
  );
}
