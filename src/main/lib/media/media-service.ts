// Asks the personal cloud's media service for links to files. The service keeps a copy for some days; a file that it doesn't
// have, or no longer, is uploaded.
import { createHash } from "node:crypto";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { gatewayPath, keepsCredentials } from "@velmora/shared/utils/service-address.ts";

export interface MediaAccess {
  /** Of the official model channel. The media service is its neighbour. */
  baseUrl: string;
  /** May change from one use to the next. */
  readonly apiKey: string;
  signal?: AbortSignal;
  /** Instead of the global one, for instance through the proxy of a run. */
  fetchImpl?: typeof fetch;
}

/** The service's copy of a file. */
export interface RemoteMediaAsset {
  sha256: string;
  id: string;
  expires_at: string;
  /** An https link to the file, for models and cloud tools. */
  url: string;
  /** When the link ends, which is before the copy does. */
  url_expires_at: number;
}

export function mediaEndpoint(baseUrl: string): string {
  const url = new URL(baseUrl);
  if (!keepsCredentials(url) || url.username || url.password) throw new Error("文件服务需要 HTTPS 地址");
  const path = gatewayPath(url);
  return `${url.origin}${path.endsWith("/v1") ? path : `${path}/v1`}/media`;
}

/** Makes sure that the service has these bytes. */
export async function ensureRemoteMedia(
  { baseUrl, apiKey, signal, fetchImpl = fetch }: MediaAccess,
  bytes: Uint8Array<ArrayBuffer>,
  mediaType: string,
  filename: string,
): Promise<RemoteMediaAsset> {
  const endpoint = mediaEndpoint(baseUrl);
  const sha256 = digestOf(bytes);
  const send = (path: string, method: string, contentType: string, body: RequestInit["body"]) =>
    fetchImpl(endpoint + path, {
      method,
      headers: { authorization: `Bearer ${apiKey}`, "content-type": contentType },
      body,
      signal,
    });

  let answer = await send("/resolve", "POST", "application/json", JSON.stringify({ sha256 }));
  if (answer.status === 404) {
    await answer.body?.cancel();
    answer = await send(`/assets/${sha256}?filename=${encodeURIComponent(filename)}`, "PUT", mediaType, bytes);
  }
  if (!answer.ok) {
    await answer.body?.cancel();
    throw new Error(`临时文件同步失败（${answer.status}），本地原件仍保留，请稍后重试`);
  }
  const asset: unknown = await answer.json().catch(() => undefined);
  if (!isAsset(asset) || asset.sha256 !== sha256) throw new Error("文件服务返回的链接无效");
  return asset;
}

/** By this, a file is known everywhere. */
export function digestOf(bytes: Uint8Array): string {
  return createHash("sha256").update(bytes).digest("hex");
}

function isAsset(value: unknown): value is RemoteMediaAsset {
  return (
    isRecord(value) &&
    typeof value.id === "string" &&
    typeof value.expires_at === "string" &&
    Number.isFinite(value.url_expires_at) &&
    typeof value.url === "string" &&
    URL.parse(value.url)?.protocol === "https:"
  );
}
