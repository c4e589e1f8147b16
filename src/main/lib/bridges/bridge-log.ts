// The log of the bots. Platforms quote requests in their errors, so everything passes the redaction.
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { redactSensitiveLogText, redactSensitiveLogValue } from "@velmora/shared/utils/log-redaction.ts";
import { sayWhatBlocks } from "../models/network-failure.ts";

type WriteLine = (text: string, ...values: unknown[]) => void;

export interface BridgeLog {
  info: WriteLine;
  warn: WriteLine;
  error: WriteLine;
}

export function createBridgeLog(tag: string): BridgeLog {
  const writer =
    (method: "log" | "warn" | "error"): WriteLine =>
    (text, ...values) =>
      // Passed as a value, since console functions would treat a "%" in it as a placeholder.
      console[method]("%s", `[${tag}] ${redactSensitiveLogText(text)}`, ...values.map(redactSensitiveLogValue));
  return { info: writer("log"), warn: writer("warn"), error: writer("error") };
}

/** Describes an error so that it can be shown. `fetch` has the real reason in its error's cause. */
export function describeFailure(error: unknown): string {
  if (error instanceof Error && error.name === "TimeoutError") return "请求超时";
  const blocked = sayWhatBlocks(error);
  if (blocked) return blocked;
  const isFromFetch = error instanceof TypeError && error.cause instanceof Error;
  return redactSensitiveLogText(isFromFetch ? `网络请求失败 (${errorMessage(error.cause)})` : errorMessage(error));
}

/** The beginning of an id, as replies and logs show it. */
export function shortId(id: string): string {
  return id.slice(0, 8);
}
