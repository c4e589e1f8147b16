import { expect, test } from "vitest";
import { type QuarterHour, summarizeActivity } from "./activity.ts";

const use = (time: string, tokens: number): QuarterHour => ({
  at: Date.parse(time),
  input: tokens,
  cached: 0,
  output: 0,
});
const NOW = Date.parse("2025-03-10T20:00:00Z");

test("days and hours are those of the asked time zone", () => {
  // A Sunday evening in UTC is a Monday morning in Kathmandu, 5:45 ahead.
  const quarters = [use("2025-03-09T18:15:00Z", 5)];
  const there = summarizeActivity(quarters, "Asia/Kathmandu", NOW);
  expect(there.hourly[0]?.[0]).toBe(5);
  expect(there.daily.slice(-3)).toEqual([
    { date: "2025-03-09", tokens: 0 },
    { date: "2025-03-10", tokens: 5 },
    { date: "2025-03-11", tokens: 0 },
  ]);
  expect(summarizeActivity(quarters, "UTC", NOW).hourly[6]?.[18]).toBe(5);
  expect(() => summarizeActivity([], "Mars/Base", NOW)).toThrow("不认识时区 Mars/Base");
});

test("totals and streaks cover everything, the charts the last 365 days", () => {
  const old = ["01-01", "01-02", "01-03"].map((day) => use(`2020-${day}T10:00:00Z`, 100));
  const summary = summarizeActivity(
    [...old, use("2025-03-08T10:00:00Z", 1), use("2025-03-09T10:00:00Z", 1)],
    "UTC",
    NOW,
  );
  expect(summary).toMatchObject({
    total_tokens: 302,
    active_days: 5,
    peak_day_tokens: 100,
    longest_streak: 3,
    current_streak: 2,
    range_start: "2024-03-11",
    range_end: "2025-03-10",
  });
  expect(summary.hourly.flat().reduce((sum, tokens) => sum + tokens)).toBe(2);
  expect(summary.daily).toHaveLength(365);
});
