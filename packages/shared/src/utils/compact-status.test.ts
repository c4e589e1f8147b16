import { expect, test } from "vitest";
import type { SDKSystemMessage } from "../types/agent-message.ts";
import { type CompactStatus, getSDKCompactStatus, isPersistableSDKSystemMessage } from "./compact-status.ts";

test.each<[Omit<SDKSystemMessage, "type">, CompactStatus | undefined, boolean]>([
  [{ subtype: "compact_boundary", compact_result: "failed" }, "success", true],
  [{ subtype: "compacting" }, "compacting", true],
  [{ subtype: "status", compact_result: "noop", compact_error: "nothing to do" }, "noop", true],
  [{ subtype: "status", status: "compacting", compact_error: "late" }, "compacting", true],
  [{ subtype: "status", compact_error: "out of tokens" }, "failed", true],
  [{ subtype: "status", compact_error: "  " }, undefined, false],
  [{ subtype: "init", compact_result: "success" }, undefined, false],
  [{ subtype: "permission_denied" }, undefined, true],
])("%j has the status %s, and is stored in the transcript: %s", (fields, status, kept) => {
  const message = { type: "system", ...fields } as SDKSystemMessage;
  expect([getSDKCompactStatus(message), isPersistableSDKSystemMessage(message)]).toEqual([status, kept]);
});
