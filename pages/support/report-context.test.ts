import { expect, test } from "vitest";
import { buildReportContext } from "./report-context.ts";

test("what the core would refuse is shortened or left out, so that the report can still be opened", () => {
  const requestId = "0B9F6C1E-7A52-4C1D-9D0E-3F4A5B6C7D8E";
  const failure = { error: "错".repeat(20_000), requestId, occurredAt: 1e20 };
  // It has the format of a UUID, but a version that doesn't exist.
  const place = { sessionId: "11111111-1111-0111-0111-111111111111", page: "work" };
  expect(buildReportContext(failure, place)).toEqual({
    error: "错".repeat(16_000),
    request_id: requestId,
    page: "work",
  });
});
