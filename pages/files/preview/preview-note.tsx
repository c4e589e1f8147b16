import type { ReactNode } from "react";

/** Explains why there is no preview. */
export function PreviewNote({ children }: { children: ReactNode }) {
  return (
    <div
      role="status"
      data-velmora-find-ignore
      className="flex h-full flex-col items-center justify-center gap-2 p-6 text-center text-ink-soft"
    >
      {children}
    </div>
  );
}
