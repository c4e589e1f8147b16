/** A time as a model reads it, such as "2026-03-15 09:00", in local time. */
export function minuteText(time: number): string {
  const date = new Date(time);
  if (Number.isNaN(date.getTime())) return "未知";
  return new Date(date.getTime() - date.getTimezoneOffset() * 60_000).toISOString().slice(0, 16).replace("T", " ");
}
