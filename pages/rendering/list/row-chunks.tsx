import { memo, type ReactNode } from "react";
import { sameList } from "../../state/collections.ts";

const ROWS = 10;

/**
 * Rows in boxes of ten. React and the browser then look at a few dozen boxes while a reply grows, instead of at every
 * row of a long conversation. Rows are only ever added at the end, so each stays in its box.
 */
export function inChunks(rows: readonly ReactNode[]): ReactNode[] {
  return Array.from({ length: Math.ceil(rows.length / ROWS) }, (_, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: see above
    <Chunk key={index} rows={rows.slice(index * ROWS, (index + 1) * ROWS)} />
  ));
}

const Chunk = memo(
  ({ rows }: { rows: readonly ReactNode[] }) => <div className="message-list-chunk">{rows}</div>,
  (before, after) => sameList(before.rows, after.rows),
);
