// Reads how an answer has ended where the agent loop doesn't know the provider's word for it, and would give up.
import type { AssistantMessage, Model } from "../../agent-loop/agent-loop.ts";

const UNKNOWN_END = /^(?:Provider finish_reason|Unhandled stop reason): (\w+)$/;
/** Claude's answer didn't fit the schema of a tool. */
const UNFIT = "schema_enforcement_failed";
/** DeepSeek says the first when its servers are full. */
const WORTH_ANOTHER_TRY = ["insufficient_system_resource", UNFIT];

const endOf = ({ errorMessage = "" }: AssistantMessage) => UNKNOWN_END.exec(errorMessage)?.[1];

export function readEnd(message: AssistantMessage): AssistantMessage {
  const end = endOf(message);
  if (end === "model_context_window_exceeded") return { ...message, stopReason: "length", errorMessage: undefined };
  if (!end || !WORTH_ANOTHER_TRY.includes(end)) return message;
  // After these words, the agent loop repeats the request.
  return { ...message, errorMessage: `${message.errorMessage}; you can retry your request` };
}

export const isUnfit = (message: AssistantMessage): boolean => endOf(message) === UNFIT;

/** The model's next answers aren't held to the schemas of tools, so that they can't fail in the same way. */
export function withFreeAnswers(model: Model<string>): Model<string> {
  const { compat } = model as Model<"anthropic-messages">;
  return Object.assign({ ...model }, { compat: { ...compat, supportsStrictTools: false } });
}
