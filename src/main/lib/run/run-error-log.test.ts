import { readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { useTestDataRoot } from "../storage/test-data-root.ts";
import { RUN_ERROR_LOG_FILE, recordAgentRunError } from "./run-error-log.ts";

let folder: string;
let remove: () => void;
const read = () =>
  readFileSync(join(folder, RUN_ERROR_LOG_FILE), "utf8")
    .trimEnd()
    .split("\n")
    .map((line) => JSON.parse(line));

beforeEach(() => {
  const root = useTestDataRoot();
  folder = join(root.root, "new", "sessions");
  remove = root.remove;
});

afterEach(() => remove());

test("a failure and its cause are noted without secrets", () => {
  const cause = Object.assign(new Error("refused vlm_abcdefgh and $ecret"), { code: "E1", status: 401 });
  recordAgentRunError(folder, "s", "query_setup_error", new TypeError("key sk-12345678, password: x", { cause }), [
    "$ecret",
    "",
  ]);
  recordAgentRunError(folder, "s", "event_handler_error", "plain");
  expect(read()).toMatchObject([
    {
      sessionId: "s",
      stage: "query_setup_error",
      error: { name: "TypeError", message: "key [REDACTED], password: [REDACTED]" },
      cause: { name: "Error", message: "refused [REDACTED] and [REDACTED]", code: "E1", status: 401 },
    },
    { error: { name: "Error", message: "plain" } },
  ]);
  if (process.platform !== "win32") expect(statSync(join(folder, RUN_ERROR_LOG_FILE)).mode & 0o777).toBe(0o600);
});

test("a log of more than two megabytes makes room for a new one", () => {
  recordAgentRunError(folder, "s", "a", "first");
  const file = join(folder, RUN_ERROR_LOG_FILE);
  writeFileSync(file, `${" ".repeat(2 * 1024 * 1024 - 3)}{}\n`);
  recordAgentRunError(folder, "s", "b", "still fits");
  expect(read()).toHaveLength(2);
  recordAgentRunError(folder, "s", "c", "starts anew");
  expect(read()).toMatchObject([{ stage: "c" }]);
  expect(statSync(`${file}.1`).size).toBeGreaterThan(2 * 1024 * 1024);
});

test("a folder that can't be made disturbs nobody", () => {
  const file = join(folder, "..", "..", "file");
  writeFileSync(file, "");
  recordAgentRunError(join(file, "sessions"), "s", "a", "x");
});
