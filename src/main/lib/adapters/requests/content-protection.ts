// Refuses model requests that hold a term which the model's channel doesn't accept, before anything leaves the machine.
import { createHash } from "node:crypto";
import { type ContentPolicy, type ContentReviewHit, scanContent } from "@velmora/shared/utils/content-scan.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import type { StreamFn } from "../../agent-loop/agent-loop.ts";

export function withContentProtection(inner: StreamFn, policy: ContentPolicy): StreamFn {
  return (model, context, options) =>
    inner(model, context, {
      ...options,
      async onPayload(payload, target) {
        const outgoing = (await options?.onPayload?.(payload, target)) ?? payload;
        const { version, hits, total } = scanContent(blankData(outgoing), policy);
        if (total > 0) {
          const located = hits.map((hit) => ({ ...hit, valueHash: hashOfText(outgoing, hit) }));
          throw createRefusal({ version, total, hits: located });
        }
        return outgoing;
      },
    });
}

/** The refused text isn't part of the error; pages find it by its hash. */
function createRefusal(content_review: object): Error {
  const code = "MODEL_CONTENT_REVIEW_REQUIRED";
  // The agent loop repeats a request if its error mentions a number like 500. Written with an exponent, the number has
  // the same value, but the agent loop doesn't recognise it.
  const record = JSON.stringify({ error: { code, retryable: false, content_review } }, (_name, value) =>
    typeof value === "number" ? rawJSON(`${value}e0`) : value,
  );
  return new Error(`${record}\n[pi-error-meta status=422 code=${code}]`);
}

/** `rawJSON` is missing in the type checker's library. */
const { rawJSON } = JSON as unknown as { rawJSON(text: string): unknown };

function hashOfText(payload: unknown, { path, key }: ContentReviewHit): string | undefined {
  const text = key ? path.at(-1) : path.reduce(readMember, payload);
  return typeof text === "string" ? createHash("sha256").update(text).digest("hex") : undefined;
}

function readMember(value: unknown, name: string | number): unknown {
  return (value as Record<string | number, unknown> | undefined)?.[name];
}

const DATA_ADDRESS = /(data:[\w.+/-]+;base64,)([\w+/=-]+)/g;
/** The members that hold picture data or encrypted reasoning, by the type of their record. */
const OPAQUE_MEMBERS = new Map([
  ["base64", "data"],
  ["thinking", "signature"],
  ["redacted_thinking", "data"],
  ["reasoning", "encrypted_content"],
  ["reasoning.encrypted", "data"],
]);

/**
 * The payload without pictures and encrypted reasoning, since their data may contain a short term by chance. All else
 * stays in its place, also within texts.
 */
function blankData(value: unknown): unknown {
  if (typeof value === "string") {
    return value.includes(";base64,")
      ? value.replace(DATA_ADDRESS, (_address, start, data) => start + " ".repeat(data.length))
      : value;
  }
  if (Array.isArray(value)) return value.map(blankData);
  if (!isRecord(value)) return value;
  const opaque = OPAQUE_MEMBERS.get(String(value.type));
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [name, name === opaque ? "" : blankData(member)]),
  );
}
