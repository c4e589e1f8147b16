import { expect, test } from "vitest";
import { answer } from "../test-scripted-adapter.ts";
import { preflightErrors } from "./preflight-errors.ts";
import { engineFailure, executionFailure } from "./run-failures.ts";

const BODY = '{"error":{"message":"温度太高"}}';

test.each([
  [`velmora-1f API error (401): ${BODY}`, "invalid_api_key", "认证失败"],
  [`velmora-1f API error (400): 400 ${BODY}`, "invalid_request", "请求无效: 温度太高"],
  [`400 ${BODY}`, "invalid_request", "请求无效: 温度太高"],
])("a refusal is told by its status and its sentence, with the JSON in the details: %s", (message, code, text) => {
  const failed = answer("", { error: { message, errorType: "provider_error" } });
  const failure = engineFailure(failed as Parameters<typeof engineFailure>[0]);
  expect(failure).toMatchObject({ code, text: expect.stringContaining(text) });
  expect(failure.record._errorDetails).toEqual([expect.stringContaining(BODY)]);
  expect(JSON.stringify(failure)).not.toContain("velmora-1f");
});

test("a full disk is told in words on which a person can act", () => {
  const told = "磁盘空间不足，请先腾出一些空间";
  for (const message of ["database or disk is full", "ENOSPC: no space left on device, write"]) {
    expect(executionFailure(new Error(message)).text).toBe(told);
  }
  expect(preflightErrors.notAuthorized(new Error(told)).message).toBe(told);
});

test("a login that has ended is told with the way to sign in again", () => {
  const { message } = preflightErrors.notAuthorized(new Error("登录已失效，请重新登录"));
  expect(message).toContain("退出这个账号，再重新登录");
});
