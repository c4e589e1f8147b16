// Gets links to files from the personal cloud's media service. It keeps copies for some days. If it has no copy of a
// file, that is uploaded.
import { createHash } from "node:crypto";
import { createReadStream } from "node:fs";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { gatewayPath, keepsCredentials } from "@velmora/shared/utils/service-address.ts";

export interface MediaAccess {
  /** The address of the official model channel. The media service's address is derived from it. */
  baseUrl: string;
  /** May be another one each time. */
  readonly apiKey: string;
  signal?: AbortSignal;
  /** Replaces the global fetch, for instance to use a run's proxy. */
  fetchImpl?: typeof fetch;
}

/** The copy of a file at the service. */
export interface RemoteMediaAsset {
  sha256: string;
  id: string;
  expires_at: string;
  /** An https link to the file, for models and tools in the cloud. */
  url: string;
  /** When the link expires. The copy exists longer. */
  url_expires_at: number;
}

export function mediaEndpoint(baseUrl: string): string {
  const url = new URL(baseUrl);
  if (!keepsCredentials(url) || url.username || url.password) throw new Error("文件服务需要 HTTPS 地址");
  const path = gatewayPath(url);
  return `${url.origin}${path.endsWith("/v1") ? path : `${path}/v1`}/media`;
}

export interface Fingerprint {
  sha256: string;
  size: number;
}

/** The content of a large file is a `Blob`, which is only read while it is sent. */
export interface MediaContent extends Fingerprint {
  body: Uint8Array<ArrayBuffer> | Blob;
}

/** Uploads the content if the service doesn't have it. */
export async function ensureRemoteMedia(
  access: MediaAccess,
  { sha256, body }: MediaContent,
  mediaType: string,
  filename: string,
): Promise<RemoteMediaAsset> {
  const path = `/assets/${sha256}?filename=${encodeURIComponent(filename)}`;
  return (await findRemoteMedia(access, sha256)) ?? readAsset(await send(access, path, "PUT", mediaType, body), sha256);
}

/** Undefined if the service has no copy, or not any more. */
export async function findRemoteMedia(access: MediaAccess, sha256: string): Promise<RemoteMediaAsset | undefined> {
  const answer = await send(access, "/resolve", "POST", "application/json", JSON.stringify({ sha256 }));
  if (answer.status !== 404) return readAsset(answer, sha256);
  await answer.body?.cancel();
  return undefined;
}

function send(
  { baseUrl, apiKey, signal, fetchImpl = fetch }: MediaAccess,
  path: string,
  method: string,
  contentType: string,
  body: RequestInit["body"],
): Promise<Response> {
  const headers = { authorization: `Bearer ${apiKey}`, "content-type": contentType };
  return fetchImpl(mediaEndpoint(baseUrl) + path, { method, headers, body, signal });
}

async function readAsset(answer: Response, sha256: string): Promise<RemoteMediaAsset> {
  if (!answer.ok) {
    await answer.body?.cancel();
    throw new Error(`临时文件同步失败（${answer.status}），本地原件仍保留，请稍后重试`);
  }
  const asset: unknown = await answer.json().catch(() => undefined);
  if (!isAsset(asset) || asset.sha256 !== sha256) throw new Error("文件服务返回的链接无效");
  return asset;
}

/** The digest that identifies a file everywhere. */
export function digestOf(bytes: Uint8Array): string {
  return createHash("sha256").update(bytes).digest("hex");
}

export function fingerprintOf(bytes: Uint8Array): Fingerprint {
  return { sha256: digestOf(bytes), size: bytes.length };
}

/** Reads the file in pieces, so that a long video doesn't block other work. */
export async function fingerprintOfFile(path: string): Promise<Fingerprint> {
  const hash = createHash("sha256");
  let size = 0;
  for await (const part of createReadStream(path, { highWaterMark: 1024 * 1024 })) {
    hash.update(part);
    size += part.length;
  }
  return { sha256: hash.digest("hex"), size };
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
