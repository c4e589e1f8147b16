// How many tokens an account has used, for each day of a year and each hour of the week.
import * as z from "zod";

export const tokenActivityQuerySchema = z.strictObject({
  payer: z.enum(["company", "personal"]),
  timezone: z.string().min(1).max(100),
});

const count = z.int().min(0);
const day = z.iso.date();

export const tokenActivitySchema = z.object({
  user_id: z.int().min(1),
  wallet_id: z.string(),
  timezone: z.string(),
  range_start: day,
  range_end: day,
  total_tokens: count,
  /** Includes cached tokens. */
  input_tokens: count,
  output_tokens: count,
  cache_tokens: count,
  peak_day_tokens: count,
  active_days: count,
  longest_streak: count,
  /** If nothing was used today yet, this counts up to yesterday. */
  current_streak: count,
  /** The oldest day comes first. */
  daily: z.array(z.object({ date: day, tokens: count })).length(365),
  /** The rows are the days of the week, beginning with Monday. Each has the 24 hours of the day. */
  hourly: z.array(z.array(count).length(24)).length(7),
});

export type TokenActivity = z.infer<typeof tokenActivitySchema>;
