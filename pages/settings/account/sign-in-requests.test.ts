import { beforeEach, expect, it } from "vitest";
import { createFakeCore, type FakeCore, publishFakeCore } from "../../testing/fake-core.ts";
import { requestEmailCode, type SignInValues, submitSignIn } from "./sign-in-requests.ts";

let core: FakeCore;
beforeEach(() => {
  core = createFakeCore({ user: null });
  publishFakeCore(core);
});

const values: SignInValues = {
  username: "zhixia",
  password: "password1",
  password_confirmation: "password1",
  display_name: "知夏",
  phone: "1",
  email: "a@example.com",
  code: "246810",
  challengeId: "c".repeat(32),
};

it.each([
  ["login", {}, ""],
  ["login", { password: "wrong-password" }, "用户名或密码不正确"],
  ["register", {}, ""],
  ["register", { code: "000000" }, "验证码不正确，请检查后重新输入"],
  ["register", { password_confirmation: "password2" }, "两次输入的密码不一致"],
  ["reset", { challengeId: "" }, "请先发送并填写邮箱验证码"],
] as const)("responds to %s with %o", async (mode, change, sentence) => {
  expect(await submitSignIn(mode, { ...values, ...change })).toBe(sentence);
  expect(core.data.user !== null).toBe(sentence === "");
});

it("explains what to do if the service can't be reached, and if the verification code has expired", async () => {
  const unreachable = { ...core.account, request: async () => ({ ok: false as const, error: "fetch failed" }) };
  globalThis.personalAPI = unreachable;
  expect(await submitSignIn("login", values)).toBe("暂时无法连接登录服务，请稍后再试。");
  globalThis.personalAPI = { ...core.account, request: async () => ({ ok: true }) };
  expect(await requestEmailCode("a@example.com", "register")).toEqual({
    error: "服务未返回邮箱验证凭据，请联系管理员",
  });
  globalThis.personalAPI = core.account;
  expect(await requestEmailCode("a@example.com", "register")).toMatchObject({ retryAfterSeconds: 60 });
});
