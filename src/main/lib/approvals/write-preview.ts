// What the previews of an agent's writes to specialists and to the skill library have in common.
import { cutText } from "@velmora/shared/utils/cut-text.ts";
import { parseWithSchema } from "@velmora/shared/utils/schema.ts";
import * as z from "zod";

const PROBLEMS_SHOWN = 5;

/** The text on one line, shortened to the limit. After a Chinese mark, a new line leaves no blank. */
export function clipText(text: string, limit: number): string {
  const line = text
    .replace(/\s+/g, " ")
    .replace(/(?<=[\u3000-\u303f\uff00-\uffef]) /g, "")
    .trim();
  return cutText(line, limit);
}

/** False also for null, which models write for parameters that they want to leave out. */
export const isGiven = (value: unknown): boolean => value !== undefined && value !== null;

/** Fails with all problems at once, each with its field, so that the agent can correct them in one go. */
export function parseOrExplain<Schema extends z.ZodType>(schema: Schema, value: unknown, lead: string) {
  try {
    return parseWithSchema(schema, value);
  } catch (error) {
    const { cause } = error as Error;
    if (!(cause instanceof z.ZodError)) throw error;
    const problems = cause.issues
      .slice(0, PROBLEMS_SHOWN)
      .map(({ path, message }) => `${path.join(".") || "入参"}：${message}`);
    throw new Error(`${lead} — ${problems.join("；")}`, { cause });
  }
}
