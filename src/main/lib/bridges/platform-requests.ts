// How the bots reach their platforms: origins, time limits, and downloads that stop at their limit.
import { BOT_ORIGINS } from "@velmora/shared/config/bot-addresses.ts";
import { hasReachedNobody, sayWhatBlocks } from "../models/network-failure.ts";
import { findDataRoot } from "../storage/data-root.mjs";
import { createBridgeLog, describeFailure } from "./bridge-log.ts";

export const REQUEST_TIMEOUT_MS = 15_000;
export const DOWNLOAD_TIMEOUT_MS = 60_000;
/** For downloads without a smaller limit of their own. */
export const MAX_DOWNLOAD_SIZE = 50 * 1024 * 1024;

/** The codes of errors that occur before a request leaves this computer. */
const OFFLINE_CODES = [
  "ENOTFOUND",
  "EAI_AGAIN",
  "ECONNREFUSED",
  "ENETDOWN",
  "ENETUNREACH",
  "EHOSTUNREACH",
  "ETIMEDOUT",
  "UND_ERR_CONNECT_TIMEOUT",
];
/** Limited, so that messages are sent soon after the network is back. */
const LONGEST_OFFLINE_PAUSE_MS = 10_000;

const log = createBridgeLog("Bot 网络");

/**
 * The address of a server that replaces all platforms in tests. It must never be used in a normal start, since it would
 * get the bots' secrets.
 */
export function getBotTestOrigin(): string | undefined {
  const origin = process.env.VELMORA_BOT_TEST_ORIGIN;
  return origin && findDataRoot().test ? origin : undefined;
}

export function getBotOrigin(name: keyof typeof BOT_ORIGINS): string {
  return getBotTestOrigin() ?? BOT_ORIGINS[name];
}

/** Aborts when the time is up, or with the caller's signal. */
export function withinTime(timeoutMs: number, signal?: AbortSignal): AbortSignal {
  const timeout = AbortSignal.timeout(timeoutMs);
  return signal ? AbortSignal.any([signal, timeout]) : timeout;
}

interface PostOptions {
  headers?: Record<string, string>;
  timeoutMs?: number;
  signal?: AbortSignal;
}

export function postJson(url: string, body: unknown, options: PostOptions = {}): Promise<Response> {
  const { headers, timeoutMs = REQUEST_TIMEOUT_MS, signal } = options;
  return fetch(url, {
    method: "POST",
    headers: { "Content-Type": "application/json", Accept: "application/json", ...headers },
    body: JSON.stringify(body),
    signal: withinTime(timeoutMs, signal),
  });
}

/**
 * Tries again while there is no network, however long that takes: the chat still shows that its message is being worked
 * on. If the message may have arrived, it isn't sent again, or the chat would get it twice.
 */
export async function sendOnceOnline<Result>(send: () => Promise<Result>, stopped: AbortSignal): Promise<Result> {
  for (let failures = 1; ; failures++) {
    try {
      return await send();
    } catch (error) {
      if (stopped.aborted || !isOffline(error)) throw error;
      if (failures === 1) log.warn("没有网络，恢复后重新发送:", describeFailure(error));
      await pause(Math.min(backoffMs(failures, 1000), LONGEST_OFFLINE_PAUSE_MS), stopped);
    }
  }
}

/** The platform has answered that it doesn't do what it was asked for. */
export class RefusalError extends Error {}

/** The platform does nothing at the moment, whoever asks. */
export class OutageError extends RefusalError {}

/** For an answer that isn't "ok". After a gateway's timeout, the platform may have done what it was asked for. */
export function failureOf(status: number, details = ""): Error {
  const text = `HTTP ${status}${details}`;
  if (status === 504) return new Error(text);
  return status >= 500 ? new OutageError(text) : new RefusalError(text);
}

/** `fetch` has the real reason in its error's cause. */
function isOffline(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  // A proxy that reaches nobody has no code of its own.
  if (hasReachedNobody(error)) return !sayWhatBlocks(error);
  const { code = "", syscall, cause }: NodeJS.ErrnoException = error;
  return (OFFLINE_CODES.includes(code) && syscall !== "read") || isOffline(cause);
}

export class DownloadTooLargeError extends Error {}

/** Stops the download at the limit. */
export async function readUpTo(
  chunks: AsyncIterable<Uint8Array> | null,
  limit: number,
  label: string,
): Promise<Buffer> {
  const read: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of chunks ?? []) {
    size += chunk.length;
    if (size > limit) throw new DownloadTooLargeError(`${label} 中止: 实际大小 ${size} 超过 ${limit} 限制`);
    read.push(chunk);
  }
  return Buffer.concat(read);
}

/** The pause after this many failures in a row. */
export function backoffMs(failures: number, firstMs: number): number {
  return Math.min(firstMs * 2 ** (failures - 1), 60_000);
}

/** Ends early and without an error if the signal aborts. */
export function pause(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer);
      signal.removeEventListener("abort", end);
      resolve();
    };
    const timer = setTimeout(end, signal.aborted ? 0 : ms);
    signal.addEventListener("abort", end);
  });
}
