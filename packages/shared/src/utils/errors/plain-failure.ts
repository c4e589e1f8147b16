// What a failure is called in words that help a person. The desktop, chats, the phone and a task's history all ask here.
import type { SDKAssistantMessage } from "../../types/agent-message.ts";
import { contentTexts } from "../content-texts.ts";
import { isForPerson } from "../error-message.ts";

export const CONTEXT_FULL_CODE = "prompt_too_long";
/** The process that did the work has ended. The work can go on in another. */
export const PROCESS_EXIT_CODE = "process_exit";
export const DISK_FULL_CODE = "disk_full";

const TRANSIENT_CODES = ["service_error", "service_unavailable", "provider_error", "network_error", "rate_limited"];
/** True for failures that pass by themselves, so that another attempt or another model helps. */
export const isTransientFailure = (code: string | undefined): code is string =>
  code !== undefined && TRANSIENT_CODES.includes(code);
/** Also true while a model server on this computer isn't started, a plan is used up for some hours, or the disk is full. */
export const isModelAway = (code: string | undefined): boolean =>
  isTransientFailure(code) || ["model_not_running", "quota_used_up", DISK_FULL_CODE].includes(code ?? "");
export const TRANSIENT_FAILURE_TEXT = "已完成的内容已保留。可以继续尝试，或切换模型后继续。";

const hasStartedTooSlowly = (raw: string) => raw.startsWith("Agent runtime request timed out: runtime.handshake");
export const tellsOfProcessExit = (raw: string): boolean =>
  /^Agent runtime (?:exited|fatal error)/.test(raw) || hasStartedTooSlowly(raw);

/** A plain sentence for failures whose own text wouldn't help a person. */
export function sayPlainly(code: string | undefined, raw: string): string | undefined {
  if (code === CONTEXT_FULL_CODE) return "当前对话已经超出模型的上下文。";
  if (hasStartedTooSlowly(raw)) return "电脑太忙，执行这项工作的进程没能启动。请稍后再试一次。";
  if (tellsOfProcessExit(raw)) return "执行这项工作的进程意外退出了，已完成的步骤都已保留。";
  return undefined;
}

/** A failure in a single text, where no details can be shown. A text that was written for people stays as it is. */
export function describeInOneText({ message, error, _errorCode, _errorTitle }: SDKAssistantMessage): string {
  const text = contentTexts(message.content).join("\n");
  const raw = error?.message ?? text;
  if (isForPerson(raw)) return text;
  const plainWords = sayPlainly(_errorCode, raw);
  if (plainWords) return plainWords;
  return isTransientFailure(_errorCode) && _errorTitle ? `${_errorTitle}：${TRANSIENT_FAILURE_TEXT}` : text;
}
