import type { ReactNode } from "react";

const ROWS = 10;

/**
 * Rows in boxes of ten. The browser then looks at a few dozen boxes while a reply grows, instead of at every row of a long
 * conversation. Rows are only ever added at the end, so each stays in its box.
 */
export function inChunks(rows: readonly ReactNode[]): ReactNode[] {
  return Array.from({ length: Math.ceil(rows.length / ROWS) }, (_, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: see above
    <div key={index} className="message-list-chunk">
      {rows.slice(index * ROWS, (index + 1) * ROWS)}
    </div>
  ));
}
