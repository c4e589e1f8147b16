// What all protocols share when they read a streamed payload.
import { parseJsonRecord } from "@velmora/shared/utils/parse-json.ts";

/** The payload of a "data:" line as a record; undefined if it isn't one. Any member may be missing. */
export function parsePayload<Payload extends object>(data: string): Partial<Payload> | undefined {
  return parseJsonRecord(data) as Partial<Payload> | undefined;
}

export interface ProviderFailure {
  message?: string;
  type?: string;
  code?: string | number;
}

/** The provider's own words for a failure. */
export function describeFailure(failure: ProviderFailure | string | undefined): string | undefined {
  if (typeof failure === "string") return failure;
  return failure?.message || failure?.type || (failure?.code === undefined ? undefined : String(failure.code));
}
