// What all record schemas share: one way to check a value, with problems reported as short Chinese texts, and the
// schemas that more than one family of records needs.
import * as z from "zod";
import { zhCN } from "zod/locales";

const { localeError } = zhCN();

/**
 * The checked value, as the schema gives it. Fails with the text of the first problem, which can be shown to the user;
 * the error's cause lists them all.
 */
export function parseWithSchema<Schema extends z.ZodType>(schema: Schema, value: unknown): z.output<Schema> {
  const result = schema.safeParse(value, { error: localeError });
  if (result.success) return result.data;
  throw new Error(innermostText(result.error.issues[0]), { cause: result.error });
}

/** A bad key or element of a map is reported as such, and what is wrong with it one level deeper. */
function innermostText(issue: z.core.$ZodIssue | undefined): string {
  if (issue?.code === "invalid_key" || issue?.code === "invalid_element") {
    const [inner] = issue.issues;
    if (inner) return innermostText(inner);
  }
  return issue?.message ?? "无效输入";
}

/**
 * A text's limit in UTF-16 units, as input fields count. Zod's own `max` counts code points. In a form with several long
 * texts, the refusal needs the field's name.
 */
export const maxUnits = (maximum: number, field = "文字") =>
  z.check<string>(({ value, issues }) => {
    if (value.length <= maximum) return;
    const message = `${field}太长，最多 ${maximum} 个字符`;
    issues.push({ code: "too_big", origin: "string", maximum, inclusive: true, input: value, continue: true, message });
  });

const DATE_TIME =
  /^(?<date>\d{4}-\d{2}-\d{2})T(?:[01]\d|2[0-3]):[0-5]\d(?::[0-5]\d(?:\.\d+)?)?(?:Z|[+-](?:[01]\d|2[0-3]):[0-5]\d)$/;

/** An ISO 8601 date and time with "Z" or an offset. The seconds may be missing, which Zod's own schema refuses. */
export const dateTimeSchema = z.string().refine(isDateTime, "日期时间格式不正确");

function isDateTime(text: string): boolean {
  const date = DATE_TIME.exec(text)?.groups?.date;
  // Zod's date pattern knows month lengths and leap years.
  return date !== undefined && z.regexes.date.test(date);
}
