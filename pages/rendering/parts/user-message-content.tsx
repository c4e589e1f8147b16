import { type FocusEvent, memo, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { PluggableList } from "unified";
import { classNames } from "../../ui/class-names.ts";
import { remarkMentionTokens } from "../markdown/mention-tokens.ts";
import { MessageMarkdown } from "../markdown/message-markdown.tsx";
import { remarkSoftBreaks } from "../markdown/text-nodes.ts";
import { ExpandToggle } from "../tools/collapsible-output.tsx";
import { remarkTypedNumbers, typedToMarkdown } from "./typed-text.ts";

const PLUGINS: PluggableList = [remarkTypedNumbers, remarkMentionTokens, remarkSoftBreaks];
const COLLAPSED_LINES = 4;
const TOLERANCE_PX = 10;

interface UserMessageContentProps {
  text: string;
  /** The message was written by an agent, as Markdown. */
  isFromAgent?: boolean;
}

/** A person's message with its mentions. If it is long, only the beginning is shown until it is expanded. */
export const UserMessageContent = memo(({ text, isFromAgent }: UserMessageContentProps) => {
  const body = useRef<HTMLDivElement>(null);
  const markdown = useMemo(() => (isFromAgent ? text : typedToMarkdown(text)), [text, isFromAgent]);
  const [isLong, setIsLong] = useState(false);
  const [isExpanded, setIsExpanded] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the height depends on the text
  useLayoutEffect(() => {
    const element = body.current!;
    const lineHeight = Number.parseFloat(getComputedStyle(element).lineHeight);
    setIsLong(element.scrollHeight > COLLAPSED_LINES * lineHeight + TOLERANCE_PX);
  }, [text]);
  /** A link in the hidden part may get the focus, so the message is expanded. */
  const showFocused = (event: FocusEvent) => {
    if (isLong && event.target.matches(":focus-visible")) setIsExpanded(true);
  };
  return (
    <div data-user-message-content className="min-w-0">
      {/* biome-ignore lint/a11y/noStaticElementInteractions: not a control, only observes the focus */}
      <div
        onFocus={showFocused}
        className={classNames(
          "reading-text overflow-hidden transition-[max-height] duration-200 [interpolate-size:allow-keywords]",
          isLong && !isExpanded ? "max-h-[6.5em]" : "max-h-max",
        )}
      >
        <div ref={body}>
          <MessageMarkdown text={markdown} plugins={PLUGINS} className="[&_p]:my-1" />
        </div>
      </div>
      {isLong && <ExpandToggle isExpanded={isExpanded} onToggle={() => setIsExpanded(!isExpanded)} />}
    </div>
  );
});
