// The rules that the fields of all team records share, so that a record reads like its table.
import * as z from "zod";

/** `URL` exists wherever this runs, but the types of the shared code know neither Node.js nor browsers. */
declare const URL: { canParse(address: string): boolean };

/** Zod's own limits count code points; these count UTF-16 units, as the cloud does. */
export function text(min: number, max = Number.POSITIVE_INFINITY, base = z.string()) {
  return base
    .refine(({ length }) => length >= min, `Too small: expected at least ${min} characters`)
    .refine(({ length }) => length <= max, `Too big: expected at most ${max} characters`);
}

export const trimmed = (min: number, max: number) => text(min, max, z.string().trim());
export const matching = (pattern: RegExp) => z.string().regex(pattern);
export const url = (max: number) => text(1, max).refine((value) => URL.canParse(value), "Invalid URL");
export const integer = (min: number, max = Number.MAX_SAFE_INTEGER) => z.int().min(min).max(max);
export const list = <Item extends z.ZodType>(item: Item, max: number) => z.array(item).max(max);

export const positive = integer(1);
export const nonNegative = integer(0);
export const hex40 = matching(/^[0-9a-f]{40}$/);
export const hex64 = matching(/^[0-9a-f]{64}$/);
export const email = z.email().max(320);
export const scopeKind = z.enum(["COMPANY", "TEAM", "PROJECT"]);
export const principalKind = z.enum(["HUMAN", "CLOUD_AGENT"]);
/** Why somebody asks for a change. */
export const reason = text(1, 1000);
export const anyObject = z.record(z.string(), z.unknown());

export const uuidSchema = z.uuid();
export const jsonValueSchema = z.json();
export const jsonObject = z.record(z.string(), jsonValueSchema);

const HOURS_AND_MINUTES = String.raw`(?:[01]\d|2[0-3]):[0-5]\d`;
const TIME_WITH_ZONE = new RegExp(
  String.raw`^T${HOURS_AND_MINUTES}(?::[0-5]\d(?:\.\d+)?)?(?:Z|[+-]${HOURS_AND_MINUTES})$`,
);
const calendarDate = z.iso.date();

/** Unlike Zod's own, it takes a time without seconds. */
export const dateTimeSchema = z
  .string()
  .refine(
    (value) => calendarDate.safeParse(value.slice(0, 10)).success && TIME_WITH_ZONE.test(value.slice(10)),
    "Invalid date-time",
  );

export const pageEnvelopeFields = {
  request_id: uuidSchema,
  resource_version: positive.nullable(),
  warnings: z.array(jsonValueSchema),
  links: z.array(jsonValueSchema),
};

export const envelope = <Data extends z.ZodType>(data: Data) => z.strictObject({ data, ...pageEnvelopeFields });
export const items = <Item extends z.ZodType>(item: Item, max: number) => z.strictObject({ items: list(item, max) });
export const pageEnvelope = <Item extends z.ZodType>(item: Item) =>
  envelope(z.strictObject({ items: list(item, 200), next_cursor: text(1, 512).nullable() }));
