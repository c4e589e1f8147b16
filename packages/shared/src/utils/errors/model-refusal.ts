// Why a model's provider has refused a request. The local service recognises each provider's words (see
// `services/local/models/provider-refusals.ts`) and puts this record into its error. All who ask a model act on the cause
// alone.
import { isRecord } from "../is-record.ts";
import { parseErrorRecord } from "./error-record.ts";

export const REFUSAL_CAUSES = [
  /** The provider is busy, for seconds or minutes. */
  "busy",
  /** The limit of a plan, or of free requests, is reached for some hours. */
  "used-up",
  "no-money",
  "key",
  /** Another mistake in "models.json", such as a wrong address. */
  "setup",
  /** The provider doesn't accept a text in the conversation. */
  "content",
  "too-long",
  /** The limit that the person has set in "models.json" is reached. */
  "credit",
  /** The model's server on this computer isn't running. */
  "not-running",
  /** A server of the person's own needs other settings or more memory. */
  "own-server",
] as const;

export type RefusalCause = (typeof REFUSAL_CAUSES)[number];

export interface ModelRefusal {
  cause: RefusalCause;
  /** A sentence for the person. */
  message: string;
  /** The provider's host. */
  by?: string;
  /** How long the provider wants to be left alone. */
  seconds?: number;
  /** The provider's own words. */
  said?: string;
  /** The request is too long for the account, whatever the model takes. */
  isLimit?: true;
}

/** Finds the record in an error text. */
export function readRefusal(text: string): ModelRefusal | undefined {
  if (!text.includes('"refusal"')) return undefined;
  const { message, refusal } = parseErrorRecord(text) ?? {};
  const isKnown = isRecord(refusal) && REFUSAL_CAUSES.includes(refusal.cause as RefusalCause);
  return isKnown && typeof message === "string" ? ({ ...refusal, message } as ModelRefusal) : undefined;
}

/** The person is only told about waits for a busy provider that are at least this long. */
export const SHORTEST_TOLD_WAIT_SECONDS = 3;

/** Whether the same request would be refused again. */
export const isFinalRefusal = ({ cause }: ModelRefusal): boolean => cause !== "busy" && cause !== "too-long";

/**
 * Whether the sentence explains the failure completely. A request that was too long is explained like the same failure
 * without a cause.
 */
export const saysAll = ({ cause, isLimit }: ModelRefusal): boolean => cause !== "too-long" || isLimit === true;

/** Whether every other request would be refused as well, until the person has done something about it. */
export const needsPerson = (refusal: ModelRefusal): boolean => isFinalRefusal(refusal) && refusal.cause !== "content";

/**
 * The message for a model that is no longer offered. No other one is used instead, because the person decides which
 * provider reads the conversation, and at what price.
 */
export const sayModelIsGone = (modelId: string): string => `模型列表里没有 ${modelId} 了。请重新选择模型，再试一次。`;
