import { type ReactNode, useEffect, useState } from "react";
import { classNames } from "../../ui/class-names.ts";
import { MessageLine } from "../../ui/message-lines.tsx";
import { Spinner } from "../../ui/spinner.tsx";

/** A short text in the centre of an empty area. */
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
 * Covers a list while it is being reloaded. The list stays rendered, so that the focus and the scroll position are
 * kept. Nothing is shown if reloading is fast.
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

/** The result of the last action. */
export interface Outcome {
  notice?: string;
  error?: string;
}

export function OutcomeLine({ notice, error }: Outcome) {
  return <MessageLine tone={error ? "danger" : "success"}>{error ?? notice}</MessageLine>;
}
