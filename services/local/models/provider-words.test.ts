import { expect, test } from "vitest";
import { withoutKey } from "./provider-words.ts";

test("a provider's words lose its key, and keep a placeholder such as local models have", () => {
  expect(withoutKey({ apiKey: "sk-secret" }, "bad key sk-secret")).toBe("bad key [REDACTED]");
  expect(withoutKey({ apiKey: "ollama" }, "ollama: model not found")).toBe("ollama: model not found");
});
