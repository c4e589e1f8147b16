// What the tools for pictures and videos have in common: the service's address, the credentials of a call, and requests
// that may take long.
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { readServiceFailure } from "@velmora/shared/utils/errors/service-failure.ts";
import { parseJson } from "@velmora/shared/utils/parse-json.ts";
import { gatewayPath, keepsCredentials } from "@velmora/shared/utils/service-address.ts";
import { syncLocalMedia } from "../media/session-media.ts";
import { withLimits } from "../models/network.ts";
import type { OfficialCloudAccess } from "../run/run-tool-context.ts";
import { untilAborted } from "../run/until-aborted.ts";

export interface PaidMediaContext extends OfficialCloudAccess {
  sessionId: string;
  agentCwd?: string;
}

/** A call of a tool. `apiKey` is a credential only for this call. */
export interface PaidCall extends Pick<PaidMediaContext, "sessionId" | "agentCwd" | "baseUrl" | "apiKey"> {
  signal: AbortSignal;
  /** Replaces `apiKey`, which may expire during a long call. */
  renewCredential(): Promise<void>;
}

/** When `work` is over, all credentials of the call are released, including one that arrives after a stop. */
export async function runPaidCall<Result>(
  { sessionId, agentCwd, baseUrl, workCredential }: PaidMediaContext,
  withoutCredential: string,
  signal: AbortSignal = new AbortController().signal,
  work: (call: PaidCall) => Promise<Result>,
): Promise<Result> {
  signal.throwIfAborted();
  if (!workCredential) throw new Error(withoutCredential);
  const issued: Promise<string>[] = [];
  const call: PaidCall = {
    sessionId,
    agentCwd,
    baseUrl,
    signal,
    apiKey: "",
    async renewCredential() {
      const credential = workCredential.authorize();
      issued.push(credential);
      call.apiKey = await untilAborted(credential, signal);
    },
  };
  try {
    await call.renewCredential();
    return await work(call);
  } finally {
    // Credentials that can't be released expire by themselves.
    for (const credential of issued) credential.then((key) => workCredential.release(key)).catch(() => {});
  }
}

/**
 * The address of a path at the gateway. Must be encrypted unless it is on this computer, because the credential is sent
 * to it.
 */
export function serviceAddress(baseUrl: string, path: string, invalid: string): URL {
  const url = URL.parse(baseUrl);
  if (!url || !keepsCredentials(url) || url.username || url.password) throw new Error(invalid);
  url.pathname = gatewayPath(url) + path;
  return url;
}

/**
 * Sends a POST request if there is a body, and otherwise a GET request. It waits as long as the call may take, while
 * `fetch` alone would give up after five minutes.
 */
export function askService({ apiKey, signal }: PaidCall, address: URL | string, body?: object): Promise<Response> {
  return fetch(address, {
    ...(body && { method: "POST", body: JSON.stringify(body) }),
    headers: { Authorization: `Bearer ${apiKey}`, "Content-Type": "application/json" },
    // Redirects aren't followed, since that would send a paid request again.
    redirect: "manual",
    signal,
    ...withLimits({ headersTimeout: 0 }),
  });
}

/** The service's own sentence about a refused request, or all that it has answered if there is none. */
export async function readRefusedAnswer(response: Response, maxLength: number): Promise<string> {
  const said = await response.text();
  return (readServiceFailure(parseJson(said)) ?? said).slice(0, maxLength);
}

/**
 * The line that tells the model how to refer to the new file. If registering fails, the file still counts as created.
 */
export async function registerMedia(call: PaidCall, path: string, savedLocally: string): Promise<string> {
  try {
    return `可引用素材：media:${(await syncLocalMedia(call, path)).id}（临时副本保留 7 天）`;
  } catch (error) {
    return `${savedLocally}，临时副本待同步：${errorMessage(error)}`;
  }
}
