// Explains why there is no reply, with the same texts as in sessions.
import { HTTPError, refusalIn } from "@velmora/core/providers/stream-reader.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import type { RefusalCause } from "@velmora/shared/utils/errors/model-refusal.ts";
import { preflightFailure, reportedFailure } from "../orchestrator/run-stages/failures.ts";
import { preflightErrors } from "../orchestrator/run-stages/preflight-errors.ts";
import { explainLackOfRoom } from "../storage/write-failure.ts";

/** A request to the model has failed. The message is written for the person. */
export class ModelFailure extends Error {
  /** Why the provider has refused the request, if that is known. */
  readonly refusal?: RefusalCause;

  constructor(cause: unknown) {
    const said = cause instanceof HTTPError ? `${cause.status} ${cause.body}` : errorMessage(cause);
    const { code, text } = reportedFailure({
      type: "assistant",
      message: { content: [{ type: "text", text: said }] },
      parent_tool_use_id: null,
      error: { message: said, errorType: "unknown_error" },
    });
    super(code === "unknown_error" ? said : text, { cause });
    this.refusal = refusalIn(cause)?.cause;
  }
}

export const withoutModelChannel = (): string => preflightFailure(preflightErrors.channelNotFound()).text;

export const withoutModel = (modelId: string): string => preflightFailure(preflightErrors.modelGone(modelId)).text;

export const withoutCredential = (cause: unknown): string =>
  preflightFailure(preflightErrors.notAuthorized(cause)).text;

/** The provider doesn't accept the person's own message. */
export const tellsOfRefusedMessage = (failure: unknown): boolean =>
  failure instanceof ModelFailure && failure.refusal === "content";

export const explainReplyFailure = (failure: unknown): string =>
  explainLackOfRoom(failure) ?? errorMessage(failure, "未知错误");
