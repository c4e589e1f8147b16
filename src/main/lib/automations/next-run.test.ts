import type { AutomationSchedule } from "@velmora/shared/types/automation.ts";
import { afterAll, expect, test, vi } from "vitest";
import { computeNextRunAt } from "./next-run.ts";

// Its clocks go forward on 28 March 2027, at two.
vi.stubEnv("TZ", "Europe/Berlin");
afterAll(() => vi.unstubAllEnvs());

const at = (local: string) => new Date(local).getTime();

test.each<[AutomationSchedule, string, string]>([
  [{ scheduleType: "daily" }, "2027-03-15T08:59", "2027-03-15T09:00"],
  [{ scheduleType: "daily" }, "2027-03-15T09:00", "2027-03-16T09:00"],
  [{ scheduleType: "daily" }, "2027-03-27T10:00", "2027-03-28T09:00"],
  [{ scheduleType: "daily", timeOfDay: "02:30" }, "2027-03-28T12:00", "2027-03-29T02:30"],
  [{ scheduleType: "weekly" }, "2027-03-15T08:00", "2027-03-15T09:00"],
  [{ scheduleType: "weekly" }, "2027-03-22T09:00", "2027-03-29T09:00"],
  [{ scheduleType: "weekly", dayOfWeek: 0, timeOfDay: "x:15" }, "2027-03-15T09:00", "2027-03-21T09:15"],
  [{ scheduleType: "monthly", dayOfMonth: 31 }, "2027-04-30T10:00", "2027-05-31T09:00"],
  [{ scheduleType: "monthly", dayOfMonth: 31 }, "2028-01-31T10:00", "2028-02-29T09:00"],
  [{ scheduleType: "monthly", dayOfMonth: 40 }, "2027-12-02T10:00", "2028-01-01T09:00"],
  [{ scheduleType: "interval", intervalMinutes: 1.5 }, "2027-03-15T09:00", "2027-03-15T09:01:30"],
  [{ scheduleType: "interval", intervalMinutes: 0 }, "2027-03-15T09:00", "2027-03-15T09:10"],
  [{ scheduleType: "once", scheduledAt: at("2020-01-01T00:00") }, "2027-03-15T09:00", "2020-01-01T00:00"],
  [{ scheduleType: "once" }, "2027-03-15T09:00", "2027-03-15T09:10"],
])("%j, seen at %s, is due at %s", (schedule, from, due) => {
  expect(computeNextRunAt(schedule, at(from))).toBe(at(due));
});
