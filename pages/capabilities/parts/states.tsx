// What a page shows in place of its list, or above it: nothing there, not there yet, done, failed.
import { Check, CircleAlert } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import type { Draft } from "../../drafts/use-draft.ts";
import { Button } from "../../ui/button.tsx";
import { classNames } from "../../ui/class-names.ts";
import { Spinner } from "../../ui/spinner.tsx";
import { useStaysOpen } from "../../ui/stays-open.ts";
import { type Tone, toneStyles } from "./cards.tsx";

/** A quiet sentence in the middle of a free place. */
export function Placeholder({ className, children }: { className?: string; children: ReactNode }) {
  return (
    <div
      className={classNames(
        "wrap-anywhere flex flex-1 flex-col items-center justify-center gap-3 px-4 py-10 text-center text-ink-soft",
        className,
      )}
    >
      {children}
    </div>
  );
}

export function LoadingLine({ children }: { children: string }) {
  return (
    <p role="status" className="flex items-center justify-center gap-2 py-14 text-ink-soft">
      <Spinner />
      {children}
    </p>
  );
}

const NOTICEABLE_MS = 300;

interface ReloadingProps {
  loading: boolean;
  text: string;
  children: ReactNode;
}

/**
 * Covers a list while it is read again. The list stays beneath, so that a switch keeps the focus and the page its place; and
 * a reload that is over in a moment doesn't make it blink.
 */
export function Reloading({ loading, text, children }: ReloadingProps) {
  const [isSlow, setIsSlow] = useState(false);
  useEffect(() => {
    if (!loading) return setIsSlow(false);
    const timer = setTimeout(() => setIsSlow(true), NOTICEABLE_MS);
    return () => clearTimeout(timer);
  }, [loading]);
  return (
    <div aria-busy={loading} className="relative">
      {children}
      {loading && isSlow && (
        <div className="absolute -inset-1 bg-page">
          <div className="sticky top-0">
            <LoadingLine>{text}</LoadingLine>
          </div>
        </div>
      )}
    </div>
  );
}

interface MessageLineProps {
  tone?: Tone;
  /** Without a text there is no line. */
  children: ReactNode;
  action?: ReactNode;
}

export function MessageLine({ tone = "danger", children, action }: MessageLineProps) {
  if (!children) return null;
  const Icon = tone === "success" ? Check : CircleAlert;
  return (
    <div
      role={tone === "danger" ? "alert" : "status"}
      className={classNames("flex items-start gap-2 rounded-md px-3 py-2", toneStyles(tone))}
    >
      <Icon aria-hidden className="mt-0.5 size-4 shrink-0" />
      <div className="wrap-anywhere min-w-0 flex-1 select-text whitespace-pre-wrap">{children}</div>
      {action}
    </div>
  );
}

type AnyDraft = Pick<Draft<unknown>, "isTyped" | "isRestored" | "end">;

/** Stands in each form: it says when the form shows what was typed in an earlier opening, and keeps the dialog around it open. */
export function DraftNote({ draft: { isTyped, isRestored, end } }: { draft: AnyDraft }) {
  // The draft's owner may be what draws the dialog, and so stand outside.
  useStaysOpen(isTyped);
  if (!isRestored) return null;
  const button = (
    <Button variant="ghost" size="sm" className="-my-1 h-7" onClick={end}>
      不要了
    </Button>
  );
  return (
    <MessageLine tone="accent" action={button}>
      这是上次没有保存的内容。
    </MessageLine>
  );
}

/** What became of the last action. */
export interface Outcome {
  notice?: string;
  error?: string;
}

export function OutcomeLine({ notice, error }: Outcome) {
  return <MessageLine tone={error ? "danger" : "success"}>{error ?? notice}</MessageLine>;
}
