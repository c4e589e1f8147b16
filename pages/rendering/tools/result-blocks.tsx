// Simple components that can show the result of any tool.
import type { ComponentProps } from "react";
import { classNames } from "../../ui/class-names.ts";
import { CollapsibleOutput } from "./collapsible-output.tsx";
import type { ToolInput } from "./tool-input.ts";

/** The properties of all components for results. */
export interface ToolResultProps {
  toolName: string;
  input: ToolInput;
  result: string;
  /** Whether the call itself reports an error. The text isn't searched for errors. */
  isError: boolean;
  /** The file's previous content, if the call has replaced it. */
  textBefore?: string;
  /** The folder where the session's relative paths start. */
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
