// Computes an account's token usage by day: totals, the last 365 days and the days of the week, in the requested time
// zone.
import { ServiceError } from "../http.ts";

/** The tokens of a quarter of an hour. All time zones differ from UTC by whole quarters. */
export interface QuarterHour {
  /** Its beginning, in milliseconds since 1970. */
  at: number;
  /** Includes cached tokens. */
  input: number;
  cached: number;
  output: number;
}

const DAYS = 365;
const DAY_MS = 24 * 60 * 60_000;

export function summarizeActivity(quarters: readonly QuarterHour[], timezone: string, now: number) {
  const localTime = clockOf(timezone);
  const today = localTime(now).date;
  const days = Array.from({ length: DAYS }, (_, index) => shiftDate(today, index + 1 - DAYS));
  const hourly = Array.from({ length: 7 }, () => new Array<number>(24).fill(0));
  const perDay = new Map<string, number>();
  const totals = { input: 0, cached: 0, output: 0 };

  for (const { at, input, cached, output } of quarters) {
    const { date, hour } = localTime(at);
    const tokens = input + output;
    totals.input += input;
    totals.cached += cached;
    totals.output += output;
    if (tokens > 0) perDay.set(date, (perDay.get(date) ?? 0) + tokens);
    if (date >= days[0]!) hourly[weekday(date)]![hour]! += tokens;
  }

  return {
    timezone,
    range_start: days[0]!,
    range_end: today,
    total_tokens: totals.input + totals.output,
    input_tokens: totals.input,
    output_tokens: totals.output,
    cache_tokens: totals.cached,
    peak_day_tokens: Math.max(0, ...perDay.values()),
    active_days: perDay.size,
    longest_streak: longestStreak([...perDay.keys()].sort()),
    // If today has no usage yet, the days up to yesterday still count.
    current_streak: streakUntil(perDay.has(today) ? today : shiftDate(today, -1), perDay),
    daily: days.map((date) => ({ date, tokens: perDay.get(date) ?? 0 })),
    hourly,
  };
}

function clockOf(timeZone: string): (at: number) => { date: string; hour: number } {
  let format: Intl.DateTimeFormat;
  try {
    // Written as 2025-03-01, 08
    format = new Intl.DateTimeFormat("en-CA", {
      timeZone,
      year: "numeric",
      month: "2-digit",
      day: "2-digit",
      hour: "2-digit",
      hourCycle: "h23",
    });
  } catch {
    throw new ServiceError(422, `不认识时区 ${timeZone}`);
  }
  return (at) => {
    const text = format.format(at);
    return { date: text.slice(0, 10), hour: Number(text.slice(-2)) };
  };
}

function shiftDate(date: string, days: number): string {
  return new Date(Date.parse(date) + days * DAY_MS).toISOString().slice(0, 10);
}

/** Monday is 0. */
function weekday(date: string): number {
  return (new Date(date).getUTCDay() + 6) % 7;
}

function streakUntil(last: string, active: ReadonlyMap<string, number>): number {
  let length = 0;
  for (let date = last; active.has(date); date = shiftDate(date, -1)) length++;
  return length;
}

function longestStreak(sortedDates: readonly string[]): number {
  let longest = 0;
  let length = 0;
  let previous = "";
  for (const date of sortedDates) {
    length = previous && shiftDate(previous, 1) === date ? length + 1 : 1;
    longest = Math.max(longest, length);
    previous = date;
  }
  return longest;
}
