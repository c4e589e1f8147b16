// Downloads pictures and files of WeChat messages. The address comes from the message, so only the platform's own hosts
// are allowed.
import { createDecipheriv } from "node:crypto";
import { ALLOWED_CDN_HOSTS } from "@velmora/shared/config/bot-addresses.ts";
import { WECHAT_CLIENT_HEADERS as headers } from "@velmora/shared/config/wechat-protocol.ts";
import { DownloadTooLargeError, getBotOrigin, getBotTestOrigin, readUpTo, withinTime } from "./platform-requests.ts";

export const MAX_MEDIA_DOWNLOAD_SIZE = 20 * 1024 * 1024;
const DOWNLOAD_MEDIA_TIMEOUT_MS = 30_000;
const MAX_REDIRECTS = 5;
const HEX_KEY = /^[0-9a-f]{32}$/i;

interface WeChatMedia {
  encrypt_query_param?: string;
  full_url?: string;
  /** In base64. */
  aes_key?: string;
}

export interface WeChatImageItem {
  /** An address whose data isn't encrypted. */
  url?: string;
  media?: WeChatMedia;
  /** In hexadecimal digits. */
  aeskey?: string;
}

export interface WeChatFileItem {
  file_name?: string;
  /** The size that the sender declares. */
  len?: string;
  media?: WeChatMedia;
}

export async function downloadImage({ url, media, aeskey }: WeChatImageItem, signal?: AbortSignal): Promise<Buffer> {
  if (url) return fetchMediaWithSizeGuard(url, "图片 URL", "图片直连下载", signal);
  if (!media) throw new Error("image_item 既无 url 也无 media");
  return downloadMedia(media, aeskey ? Buffer.from(aeskey, "hex").toString("base64") : media.aes_key, "图片", signal);
}

export async function downloadFile({ media }: WeChatFileItem, signal?: AbortSignal): Promise<Buffer> {
  if (!media) throw new Error("file_item 缺少 media");
  return downloadMedia(media, media.aes_key, "文件", signal);
}

async function downloadMedia(media: WeChatMedia, key: string | undefined, noun: string, signal?: AbortSignal) {
  const { full_url: fullUrl, encrypt_query_param: parameter = "" } = media;
  if (!fullUrl && !parameter) throw new Error("缺少 encrypt_query_param 和 full_url");
  const url =
    fullUrl || `${getBotOrigin("wechatMedia")}/c2c/download?encrypted_query_param=${encodeURIComponent(parameter)}`;
  const data = await fetchMediaWithSizeGuard(url, `${noun} CDN URL`, `CDN ${noun}下载`, signal);
  return key ? decryptAesEcbWithKey(data, parseAesKey(key)) : data;
}

export function isAllowedCdnUrl(address: string): boolean {
  const url = URL.parse(address);
  if (!url) return false;
  if (url.origin === getBotTestOrigin()) return true;
  return url.protocol === "https:" && ALLOWED_CDN_HOSTS.some((suffix) => url.hostname.endsWith(suffix));
}

async function fetchMediaWithSizeGuard(address: string, urlName: string, label: string, signal?: AbortSignal) {
  const response = await followRedirects(address, urlName, withinTime(DOWNLOAD_MEDIA_TIMEOUT_MS, signal));
  if (!response.ok) {
    const text = await readUpTo(response.body, 64 * 1024, label).then(String, () => "");
    throw new Error(`${label} 失败: HTTP ${response.status} ${text.slice(0, 200)}`);
  }
  const declared = response.headers.get("content-length");
  if (Number(declared) > MAX_MEDIA_DOWNLOAD_SIZE) {
    await response.body?.cancel();
    throw new DownloadTooLargeError(`${label} 中止: Content-Length ${declared} 超过 ${MAX_MEDIA_DOWNLOAD_SIZE} 限制`);
  }
  return readUpTo(response.body, MAX_MEDIA_DOWNLOAD_SIZE, label);
}

/** Follows redirects itself, so that each address can be checked against the allowed hosts. */
async function followRedirects(address: string, urlName: string, signal: AbortSignal): Promise<Response> {
  let url = address;
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    if (!isAllowedCdnUrl(url)) throw new Error(`${urlName} 域名不在白名单: ${url}`);
    const response = await fetch(url, { headers, redirect: "manual", signal });
    const location = response.status >= 300 && response.status < 400 && response.headers.get("location");
    if (!location) return response;
    await response.body?.cancel();
    url = new URL(location, url).href;
  }
  throw new Error(`${urlName} 重定向次数过多`);
}

/** Reads a key of 16 bytes, which the platform writes in three forms. */
export function parseAesKey(text: string): Buffer {
  const decoded = Buffer.from(text, "base64");
  if (decoded.length === 16) return decoded;
  const digits = [decoded.toString("latin1"), text].find((each) => HEX_KEY.test(each));
  if (digits) return Buffer.from(digits, "hex");
  throw new Error(`aes_key 解析失败：期望 16 字节或 32 字符 hex，实际 base64 解码后 ${decoded.length} 字节`);
}

export function decryptAesEcbWithKey(ciphertext: Buffer, key: Buffer): Buffer {
  if (ciphertext.length === 0 || ciphertext.length % 16 !== 0)
    throw new Error(`AES-ECB 密文长度非法: ${ciphertext.length}`);
  const decipher = createDecipheriv("aes-128-ecb", key, null);
  return Buffer.concat([decipher.update(ciphertext), decipher.final()]);
}
