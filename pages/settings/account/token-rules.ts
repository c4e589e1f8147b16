// The numbers, shades and calendar of the token heatmaps.

export const WEEKDAY_LABELS = ["周一", "周二", "周三", "周四", "周五", "周六", "周日"] as const;

/** In columns: what a month's label needs. */
export const MONTH_LABEL_SPAN = 3;

interface Day {
  date: string;
  tokens: number;
}

/** From 0 to 4. A single token already shows. */
export function tokenHeatLevel(count: number, largest: number): number {
  return count === 0 || largest === 0 ? 0 : Math.min(4, Math.max(1, Math.ceil((count / largest) * 4)));
}

/** Puts empty cells in front, so that every column of seven begins on a Monday. */
export function padToMondayStart(days: readonly Day[]): (Day | null)[] {
  if (!days[0]) return [];
  const sinceMonday = (new Date(`${days[0].date}T00:00:00Z`).getUTCDay() + 6) % 7;
  return [...Array<null>(sinceMonday).fill(null), ...days];
}

/** Columns count from 1. A month without room for its label has none. */
export function placeMonthLabels(cells: readonly (Day | null)[]): { column: number; text: string }[] {
  const labels: { column: number; text: string }[] = [];
  for (const [index, day] of cells.entries()) {
    const last = labels.at(-1);
    const column = Math.floor(index / 7) + 1;
    if (!day || (last && (!day.date.endsWith("-01") || column - last.column < MONTH_LABEL_SPAN))) continue;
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
