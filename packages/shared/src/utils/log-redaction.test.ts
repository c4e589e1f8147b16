import { expect, test } from "vitest";
import { redactSensitiveLogText, redactSensitiveLogValue } from "./log-redaction.ts";

test.each([
  ["Authorization: Bearer abc.def, next", "Authorization: [REDACTED], next"],
  ['{"password": "two words \\" more", "user": "a"}', '{"password": [REDACTED], "user": "a"}'],
  ['body {\\"openaiApiKey\\":\\"two words\\",\\"n\\":1}', 'body {\\"openaiApiKey\\":[REDACTED],\\"n\\":1}'],
  ["client_secret='s 1' botToken=t2 rest", "client_secret=[REDACTED] botToken=[REDACTED] rest"],
  ["webhookUrl: https://a.test/hook/secret done", "webhookUrl: [REDACTED] done"],
  ["GET https://a.test/?download-code=a,b&x=1 ok", "GET https://a.test/?download-code=[REDACTED]&x=1 ok"],
  ["GET https://a.test/?token=&x=1", "GET https://a.test/?token=&x=1"],
  ["the token count grew to 500", "the token count grew to 500"],
])("%s", (text, expected) => {
  expect(redactSensitiveLogText(text)).toBe(expected);
});

test("a value is copied without its secrets, and every object once", () => {
  const shared = { note: "token=abc" };
  const error = new Error("password: x", { cause: shared });
  error.stack = undefined;
  const value = { maxTokens: 5, list: [shared, shared], error, nothing: null, count: 3 };
  expect(redactSensitiveLogValue(value)).toEqual({
    maxTokens: "[REDACTED]",
    list: [{ note: "token=[REDACTED]" }, "[Circular]"],
    error: { name: "Error", message: "password: [REDACTED]", stack: undefined, cause: "[Circular]" },
    nothing: null,
    count: 3,
  });
  expect(shared.note).toBe("token=abc");
});
