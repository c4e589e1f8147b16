import { expect, test } from "vitest";
import { answer } from "../test-scripted-adapter.ts";
import { executionFailure, reportedFailure } from "./failures.ts";
import { preflightErrors } from "./preflight-errors.ts";

const BODY = '{"error":{"message":"温度太高"}}';

test.each([
  [`velmora-1f API error (401): ${BODY}`, "invalid_api_key", "认证失败"],
  [`velmora-1f API error (400): 400 ${BODY}`, "invalid_request", "请求无效: 温度太高"],
  [`400 ${BODY}`, "invalid_request", "请求无效: 温度太高"],
])("a refusal is told by its status and its sentence, with the JSON in the details: %s", (message, code, text) => {
  const failed = answer("", { error: { message, errorType: "provider_error" } });
  const failure = reportedFailure(failed as Parameters<typeof reportedFailure>[0]);
  expect(failure).toMatchObject({ code, text: expect.stringContaining(text) });
  expect(failure.record._errorDetails).toEqual([expect.stringContaining(BODY)]);
  expect(JSON.stringify(failure)).not.toContain("velmora-1f");
});

test.each([
  ["no-money", "余额已用完。"],
  ["content", "a.example 拒绝了对话里的内容，没能压缩上下文，可以换一个模型再压缩。"],
])("a summary that the provider has refused is told in one sentence: %s", (cause, text) => {
  const refusal = { message: "余额已用完。", refusal: { cause, by: "a.example" } };
  expect(executionFailure(new Error(`Summarization failed: 402: ${JSON.stringify(refusal)}`)).text).toBe(text);
});

test("a full disk is told in words on which a person can act", () => {
  const told = "磁盘空间不足，请先腾出一些空间";
  for (const message of ["database or disk is full", "ENOSPC: no space left on device, write"]) {
    expect(executionFailure(new Error(message)).text).toBe(told);
  }
  // The service on this computer can't write down that a model is asked, before a run or within it.
  const refused = answer("", { error: { message: `507 {"detail":"${told}"}`, errorType: "provider_error" } });
  const { record } = reportedFailure(refused as Parameters<typeof reportedFailure>[0]);
  const before = preflightErrors.notAuthorized(new Error(told));
  for (const [title, actions = []] of [
    [before.title, before.actions],
    [record._errorTitle, record._errorActions],
  ] as const) {
    expect([title, ...actions.map(({ label }) => label)]).toEqual(["磁盘空间不足", "再试一次"]);
  }
});

test.each([
  ["模型配置有误（models.json）：…", "模型配置有误（models.json）：…"],
  ["登录已失效，请重新登录", "退出这个账号，再重新登录"],
  ["fetch failed", "暂时无法连接个人服务"],
])("a refused connection to the model is told with the way out: %s", (refusal, text) => {
  expect(preflightErrors.notAuthorized(new Error(refusal)).message).toContain(text);
});

test.each([
  [executionFailure, "Agent runtime exited (code=null)", "执行这项工作的进程意外退出了，已完成的步骤都已保留。"],
  [
    executionFailure,
    "Agent runtime request timed out: runtime.handshake",
    "电脑太忙，执行这项工作的进程没能启动。请稍后再试一次。",
  ],
  [reportedFailure, "terminated", "网络异常：已完成的内容已保留。可以继续尝试，或切换模型后继续。"],
  [reportedFailure, "prompt is too long: 9 > 8", "当前对话已经超出模型的上下文。"],
])("whoever waits outside the desktop reads plain words, the record keeps the others", (fail, message, told) => {
  const failure =
    fail === reportedFailure
      ? reportedFailure(answer("", { error: { message, errorType: "" } }) as Parameters<typeof reportedFailure>[0])
      : executionFailure(new Error(message));
  expect(failure.text).toBe(told);
  expect(JSON.stringify(failure.record)).toContain(message);
});
