import { memo, type ReactNode } from "react";
import { sameList } from "../../state/collections.ts";

const ROWS = 10;

/**
 * Groups rows by ten. While a reply grows, React and the browser then only have to check a few dozen groups, not every
 * row of a long conversation. New rows are always added at the end, so each row stays in its group.
 */
export function inChunks(rows: readonly ReactNode[]): ReactNode[] {
  return Array.from({ length: Math.ceil(rows.length / ROWS) }, (_, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: rows never change their group
    <Chunk key={index} rows={rows.slice(index * ROWS, (index + 1) * ROWS)} />
  ));
}

const Chunk = memo(
  ({ rows }: { rows: readonly ReactNode[] }) => <div className="message-list-chunk">{rows}</div>,
  (before, after) => sameList(before.rows, after.rows),
);
