// What all protocols share when they read a streamed payload.
import { isRecord } from "@velmora/shared/utils/is-record.ts";

/** The payload of a "data:" line as a record; undefined when it is none. Its members may still be missing. */
export function parsePayload<Payload extends object>(data: string): Partial<Payload> | undefined {
  try {
    const payload: unknown = JSON.parse(data);
    return isRecord(payload) ? (payload as Partial<Payload>) : undefined;
  } catch {
    // Some providers send lines of plain text in between.
    return undefined;
  }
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
