// The plain forms in which the result of a tool can always be shown.
import type { ComponentProps } from "react";
import { classNames } from "../../ui/class-names.ts";
import { CollapsibleOutput } from "./collapsible-output.tsx";
import type { ToolInput } from "./tool-input.ts";

/** What every view of a result gets. */
export interface ToolResultProps {
  toolName: string;
  input: ToolInput;
  result: string;
  /** What the call itself says: the text is never searched for errors. */
  isError: boolean;
  /** What a new text has replaced. */
  textBefore?: string;
  /** Where the relative paths of the session start. */
  basePath?: string;
}

export const RESULT_TEXT = "select-text whitespace-pre-wrap break-all font-mono text-[12px] leading-[1.6]";

export function ErrorBlock({ text }: { text: string }) {
  return <pre className={classNames(RESULT_TEXT, "overflow-x-auto text-danger")}>{text}</pre>;
}

export function PlainBlock({ className, ...props }: ComponentProps<"pre">) {
  return <pre className={classNames(RESULT_TEXT, "text-ink-soft", className)} {...props} />;
}

export function PlainOutput({ text, className }: { text: string; className?: string }) {
  return (
    <CollapsibleOutput content={text} render={(shown) => <PlainBlock className={className}>{shown}</PlainBlock>} />
  );
}
