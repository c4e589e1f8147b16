// A failed run leaves one line in the transcript: a short title, an explanation, and buttons that help. This module
// makes that line, whichever way the run failed.

import { randomUUID } from "node:crypto";
import type { SDKAssistantMessage } from "@velmora/shared/types/agent-message.ts";
import type { TypedError } from "@velmora/shared/types/typed-error.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { isPromptTooLongError } from "@velmora/shared/utils/errors/error-patterns.ts";
import { friendlyErrorMessage } from "@velmora/shared/utils/errors/friendly-error.ts";
import { FULL_DISK_TEXT } from "@velmora/shared/utils/errors/full-disk.ts";
import { readRefusal, saysAll } from "@velmora/shared/utils/errors/model-refusal.ts";
import {
  CONTEXT_FULL_CODE,
  describeInOneText,
  isTransientFailure,
  PROCESS_EXIT_CODE,
  tellsOfProcessExit,
} from "@velmora/shared/utils/errors/plain-failure.ts";
import {
  providerMessage,
  stripProviderMeta,
  withoutProviderName,
} from "@velmora/shared/utils/errors/provider-errors.ts";
import {
  isThinkingSignatureError,
  THINKING_SIGNATURE_ERROR_CODE,
  THINKING_SIGNATURE_ERROR_MESSAGE,
  THINKING_SIGNATURE_ERROR_TITLE,
} from "@velmora/shared/utils/errors/thinking-signature.ts";
import { mapSDKErrorToTypedError } from "@velmora/shared/utils/errors/typed-errors.ts";
import { explainLackOfRoom } from "../../storage/write-failure.ts";
import { preflightErrors } from "./preflight-errors.ts";

const CONTENT_GUARD_CODES: readonly string[] = [
  "content_review_required",
  "upstream_auth_failed",
  "upstream_content_rejected",
];

export interface RunFailure {
  record: SDKAssistantMessage;
  code: string;
  /** The error for callers that wait for the run. */
  text: string;
}

interface ErrorRecord extends Partial<Omit<TypedError, "message">> {
  code: string;
  text: string;
  message?: string;
  errorType?: string;
}

function createFailure({ code, text, message = text, errorType = code, ...shown }: ErrorRecord): RunFailure {
  const record: SDKAssistantMessage = {
    type: "assistant",
    uuid: randomUUID(),
    message: { content: [{ type: "text", text }] },
    parent_tool_use_id: null,
    error: { message, errorType },
    _createdAt: Date.now(),
    _errorCode: code,
    _errorTitle: shown.title,
    _errorDetails: shown.details,
    _errorCanRetry: shown.canRetry,
    _errorActions: shown.actions,
    _contentReview: shown.contentReview,
  };
  return { record, code, text: describeInOneText(record) };
}

/** An error that was found before the run could begin. */
export function preflightFailure(error: TypedError): RunFailure {
  return createFailure({ ...error, text: displayText(error) });
}

/** An error that the adapter reported as the end of the run. */
export function reportedFailure({ error, _channelModelId, _channelProvider }: SDKAssistantMessage): RunFailure {
  const failure = withoutProviderName(error?.message?.trim() || "Unknown error");
  if (failure.includes(FULL_DISK_TEXT)) {
    const full = preflightFailure(preflightErrors.diskFull());
    return { ...full, record: { ...full.record, _channelModelId, _channelProvider } };
  }
  const sentence = providerMessage(failure);
  const code = isPromptTooLongError(failure) ? CONTEXT_FULL_CODE : error?.errorType || "unknown_error";
  const typed = mapSDKErrorToTypedError(code, friendlyErrorMessage(sentence), failure);
  const details = [
    ...(typed.details ?? []),
    // For failures that pass by themselves, the details also quote the provider.
    ...(isTransientFailure(typed.code) || (sentence !== failure && typed.originalError)
      ? [typed.originalError ?? typed.message]
      : []),
  ].map((detail) => stripProviderMeta(detail));
  const refusal = readRefusal(failure);
  const created = createFailure({
    ...typed,
    // With the title before it, people would read the same twice.
    text: refusal && saysAll(refusal) ? typed.message : displayText(typed),
    details: typed.details || details.length > 0 ? details : undefined,
  });
  return { ...created, record: { ...created.record, _channelModelId, _channelProvider } };
}

/** An exception out of the run. */
export function executionFailure(error: unknown): RunFailure {
  const raw = errorMessage(error, "");
  const stack = error instanceof Error ? (error.stack ?? raw) : "";
  const guard = mapSDKErrorToTypedError("unknown_error", raw, raw);
  const refusal = readRefusal(raw);
  if (CONTENT_GUARD_CODES.includes(guard.code) || (refusal && saysAll(refusal))) {
    const { code, title, message, actions, contentReview } = guard;
    return createFailure({ code, title, text: message, actions, contentReview });
  }
  const text = explainLackOfRoom(error) ?? friendlyErrorMessage(raw || "未知错误");
  if (isPromptTooLongError(text, stack)) {
    return createFailure({
      code: CONTEXT_FULL_CODE,
      title: "上下文过长",
      text: "上下文过长：当前对话的上下文已超出模型限制，请压缩上下文，或新建一项工作",
    });
  }
  if (isThinkingSignatureError(text, raw, stack)) {
    return createFailure({
      code: THINKING_SIGNATURE_ERROR_CODE,
      title: THINKING_SIGNATURE_ERROR_TITLE,
      text: `${THINKING_SIGNATURE_ERROR_TITLE}：${THINKING_SIGNATURE_ERROR_MESSAGE}`,
      actions: [
        { key: "n", label: "在新对话继续", action: "retry_in_new_session" },
        { key: "r", label: "重试", action: "retry" },
      ],
    });
  }
  const code = tellsOfProcessExit(raw) ? PROCESS_EXIT_CODE : "unknown_error";
  return createFailure({ code, title: "执行错误", text });
}

/** A run that ended without anything to show. */
export function emptyReplyFailure(
  subtype: string | undefined,
  resultErrors: readonly string[] | undefined,
): RunFailure {
  const detail = resultErrors?.find((text) => text.trim());
  return createFailure({
    code: "unknown_error",
    errorType: "empty_response",
    title: "没有收到模型回复",
    text: emptyReplyText(subtype, detail && stripProviderMeta(detail).trim()),
    canRetry: true,
    actions: [
      { key: "r", label: "重试", action: "retry" },
      { key: "m", label: "重新选择模型", action: "select_model" },
    ],
  });
}

function emptyReplyText(subtype = "unknown", detail?: string): string {
  if (detail) return `Agent 本轮结束了，但没有返回任何可展示内容。错误详情：${detail}`;
  const kept = "你的消息已保留，可以直接重试或切换模型。";
  return subtype === "success"
    ? `Agent 本轮结束了，但没有返回任何可展示内容。${kept}`
    : `Agent 本轮异常结束（${subtype}），但没有返回任何可展示内容。${kept}`;
}

function displayText({ title, message }: Pick<TypedError, "title" | "message">): string {
  return title ? `${title}: ${message}` : message;
}
