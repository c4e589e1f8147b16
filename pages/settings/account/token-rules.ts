// The numbers, shades and calendar positions for the token heatmaps.

export const WEEKDAY_LABELS = ["周一", "周二", "周三", "周四", "周五", "周六", "周日"] as const;

/** The number of columns that the label of a month needs. */
export const MONTH_LABEL_SPAN = 3;

interface Day {
  date: string;
  tokens: number;
}

/** From 0 to 4. Even a single token has at least level 1. */
export function tokenHeatLevel(count: number, largest: number): number {
  return count === 0 || largest === 0 ? 0 : Math.min(4, Math.max(1, Math.ceil((count / largest) * 4)));
}

/** Adds empty cells at the beginning, so that every column of seven starts on a Monday. */
export function padToMondayStart(days: readonly Day[]): (Day | null)[] {
  if (!days[0]) return [];
  const sinceMonday = (new Date(`${days[0].date}T00:00:00Z`).getUTCDay() + 6) % 7;
  return [...Array<null>(sinceMonday).fill(null), ...days];
}

/**
 * Columns count from 1. If the first month has only its last days here, and the next label needs the space, the first
 * one is left out.
 */
export function placeMonthLabels(cells: readonly (Day | null)[]): { column: number; text: string }[] {
  const labels: { column: number; text: string }[] = [];
  for (const [index, day] of cells.entries()) {
    const last = labels.at(-1);
    const column = Math.floor(index / 7) + 1;
    if (!day || (last && !day.date.endsWith("-01"))) continue;
    if (last && column - last.column < MONTH_LABEL_SPAN) labels.pop();
    labels.push({ column, text: `${Number(day.date.slice(5, 7))}月` });
  }
  return labels;
}

const EXACT = new Intl.NumberFormat("zh-CN");
const SHORT = new Intl.NumberFormat("zh-CN", { maximumFractionDigits: 1 });
const COMPACT = new Intl.NumberFormat("zh-CN", { maximumFractionDigits: 1, notation: "compact" });

export function formatTokenCount(count: number): string {
  return (count < 10_000 ? SHORT : COMPACT).format(count);
}

export function formatTokenLabel(count: number): string {
  return `${EXACT.format(count)} Token`;
}
