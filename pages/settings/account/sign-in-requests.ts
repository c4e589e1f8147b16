// Sends the requests of the sign-in form, and provides the error messages.

import type { PersonalRequest } from "@velmora/shared/channels/personal.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";

export type SignInMode = "login" | "register" | "reset";

const NO_CONNECTION = "连接失败，请重试";
const CODE_COOLDOWN = 60;

interface SentCode {
  challengeId: string;
  message: string;
  retryAfterSeconds: number;
}

export async function requestEmailCode(
  email: string,
  purpose: "register" | "password-reset",
): Promise<SentCode | { error: string }> {
  try {
    const reply = await personalAPI.request({ action: "email-code", email, purpose });
    if (!reply.ok) return { error: describeRefusal(reply.error, "发送失败，请重试") };
    if (!reply.challengeId) return { error: "服务未返回邮箱验证凭据，请联系管理员" };
    return {
      challengeId: reply.challengeId,
      message: reply.message ?? "如果此邮箱符合条件，验证码将发送至邮箱，请查看收件箱与垃圾邮件。",
      retryAfterSeconds: reply.retryAfterSeconds ?? CODE_COOLDOWN,
    };
  } catch (error) {
    return { error: errorMessage(error, NO_CONNECTION) };
  }
}

const FIELDS = ["username", "display_name", "phone", "password", "password_confirmation"] as const;

type FormValues = Record<(typeof FIELDS)[number], string>;

export function readForm(form: HTMLFormElement): FormValues {
  const data = new FormData(form);
  return Object.fromEntries(FIELDS.map((name) => [name, String(data.get(name) ?? "")])) as FormValues;
}

export interface SignInValues extends FormValues {
  email: string;
  code: string;
  /** Empty until a code was sent to the current address. */
  challengeId: string;
}

/** Returns an error message, or an empty text if it succeeded. */
export async function submitSignIn(mode: SignInMode, values: SignInValues): Promise<string> {
  if (mode !== "login") {
    if (values.password !== values.password_confirmation) return "两次输入的密码不一致";
    if (!values.challengeId) return "请先发送并填写邮箱验证码";
  }
  try {
    const reply = await personalAPI.request(toRequest(mode, values));
    return reply.ok ? "" : describeRefusal(reply.error, "操作失败");
  } catch (error) {
    return errorMessage(error, NO_CONNECTION);
  }
}

function toRequest(mode: SignInMode, values: SignInValues): PersonalRequest {
  const { username, password, display_name, email, phone, challengeId: request_id, code } = values;
  switch (mode) {
    case "login":
      return { action: "login", username, password };
    case "register":
      return { action: "register", username, password, display_name, email, phone, request_id, code };
    case "reset":
      return { action: "password-reset", request_id, code, password };
  }
}

function describeRefusal(error: string, fallback: string): string {
  return error === "fetch failed" ? "暂时无法连接登录服务，请稍后再试。" : error || fallback;
}
