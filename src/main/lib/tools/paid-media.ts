// What the picture and the video tools share: the service's address, the credential of a call, and a patient request.
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { gatewayPath, keepsCredentials } from "@velmora/shared/utils/service-address.ts";
import type { Dispatcher } from "undici";
import { syncLocalMedia } from "../media/session-media.ts";
import { loadUndici } from "../models/load-undici.ts";
import { forNodeFetch } from "../models/request-proxy.ts";
import type { OfficialCloudAccess } from "../run/run-tool-context.ts";
import { untilAborted } from "../run/until-aborted.ts";

export interface PaidMediaContext extends OfficialCloudAccess {
  sessionId: string;
  agentCwd?: string;
}

/** One tool call, with a credential of its own as `apiKey`. */
export interface PaidCall extends Pick<PaidMediaContext, "sessionId" | "agentCwd" | "baseUrl" | "apiKey"> {
  signal: AbortSignal;
  /** Replaces `apiKey`, which a long call may outlive. */
  renewCredential(): Promise<void>;
}

/** Every credential of the call is released when `work` is over, also one that arrives after a stop. */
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
    // What can't be released expires by itself.
    for (const credential of issued) credential.then((key) => workCredential.release(key)).catch(() => {});
  }
}

/** A path below the gateway. The credential must not travel in the clear, except on this computer. */
export function serviceAddress(baseUrl: string, path: string, invalid: string): URL {
  const url = URL.parse(baseUrl);
  if (!url || !keepsCredentials(url) || url.username || url.password) throw new Error(invalid);
  url.pathname = gatewayPath(url) + path;
  return url;
}

let patientDispatcher: Dispatcher | undefined;

/** A POST with a body, else a GET. It waits as long as the call may last; `fetch` by itself gives up after five minutes. */
export function askService({ apiKey, signal }: PaidCall, address: URL | string, body?: object): Promise<Response> {
  patientDispatcher ??= forNodeFetch(new (loadUndici().Agent)({ headersTimeout: 0 }));
  return fetch(address, {
    ...(body && { method: "POST", body: JSON.stringify(body) }),
    headers: { Authorization: `Bearer ${apiKey}`, "Content-Type": "application/json" },
    // Following one would send a paid request again.
    redirect: "manual",
    signal,
    dispatcher: patientDispatcher,
  } as RequestInit);
}

/** The line that tells the model how to refer to a new file. The file counts as made either way. */
export async function registerMedia(call: PaidCall, path: string, savedLocally: string): Promise<string> {
  try {
    return `可引用素材：media:${(await syncLocalMedia(call, path)).id}（临时副本保留 7 天）`;
  } catch (error) {
    return `${savedLocally}，临时副本待同步：${errorMessage(error)}`;
  }
}
