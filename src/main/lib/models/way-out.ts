// How a connection gets out of this computer: by the proxy that the environment names, else directly. Only if that reaches
// nobody, the system is asked for help: for the certificates that it trusts, then for its proxy. Whoever gets out without
// them never comes here: it may take long to read the certificates, and a system's proxy may be slow or forgotten.
import { BlockList, isIPv6 } from "node:net";
import { isLoopback } from "@velmora/shared/utils/service-address.ts";
import { sayWhatBlocks } from "./network-failure.ts";
import { forHttpClient, isUsableProxy, redactProxyUrl } from "./proxy-address.ts";
import { withSystemTrust } from "./system-certificates.ts";

const readVariable = (name: string) => process.env[name.toLowerCase()] || process.env[name];

function readProxy(name: string): string | undefined {
  const address = readVariable(name);
  if (isUsableProxy(address)) return forHttpClient(address);
  if (address) console.error(`[网络] 环境变量 ${name} 里的代理无法使用，已忽略:`, redactProxyUrl(address));
  return undefined;
}

interface ChosenProxies {
  plain?: string;
  encrypted?: string;
  exceptions: string[];
  /** Those that are written as numbers, such as 10.0.0.0/8, by which offices name their own network. */
  ranges: BlockList;
}

let read: ChosenProxies | undefined;
const chosen = () => (read ??= readEnvironment());

function readEnvironment(): ChosenProxies {
  const plain = readProxy("HTTP_PROXY");
  const exceptions = (readVariable("NO_PROXY") ?? "").split(/[\s,]+/).filter(Boolean);
  return { plain, encrypted: readProxy("HTTPS_PROXY") ?? plain, exceptions, ranges: readRanges(exceptions) };
}

const familyOf = (address: string) => (isIPv6(address) ? "ipv6" : "ipv4");

function readRanges(exceptions: string[]): BlockList {
  const ranges = new BlockList();
  for (const exception of exceptions) {
    const [address = "", bits] = exception.split("/");
    try {
      if (bits) ranges.addSubnet(address, Number(bits), familyOf(address));
      else ranges.addAddress(address, familyOf(address));
    } catch {
      // It is a name.
    }
  }
  return ranges;
}

/** No proxy may get these: this computer, and what the environment excepts. */
function isExcepted(url: URL): boolean {
  const port = url.port || (url.protocol === "http:" ? "80" : "443");
  const isNamed = chosen().exceptions.some((exception) => {
    const [, host = "", onlyPort = port] = /^(?:\*?\.)?(.*?)(?::(\d+))?$/.exec(exception.toLowerCase()) ?? [];
    return exception === "*" || (onlyPort === port && `.${url.hostname}`.endsWith(`.${host}`));
  });
  const host = url.hostname.replace(/^\[|\]$/g, "");
  return isNamed || chosen().ranges.check(host, familyOf(host)) || isLoopback(url);
}

/** The proxy that the environment names for the address. */
function chosenProxy(url: URL): string | undefined {
  if (isExcepted(url)) return undefined;
  return url.protocol === "http:" ? chosen().plain : chosen().encrypted;
}

/** For each origin that only the system's proxy has reached. */
const helpful = new Map<string, string>();

export const usesSystemProxy = (url: URL): boolean => helpful.has(url.origin);
export const forgetProxy = (url: URL): void => void helpful.delete(url.origin);

export function keepProxy(url: URL, proxy: string): void {
  if (helpful.get(url.origin) === proxy) return;
  helpful.set(url.origin, proxy);
  console.log(`[网络] ${url.host} 改为经过系统代理:`, redactProxyUrl(proxy));
}

/** `connect` may only fail if no connection has come about, since it is called again for another way. */
export async function findWay<Result>(url: URL, connect: (proxy?: string) => Promise<Result>): Promise<Result> {
  const attempt = (proxy?: string) => withSystemTrust(() => connect(proxy));
  const named = chosenProxy(url);
  if (named) return attempt(named);
  const known = helpful.get(url.origin);
  if (!known) return attemptWithHelp(url, attempt);
  try {
    return await attempt(known);
  } catch {
    // The computer may be in another network now.
    forgetProxy(url);
    return attemptWithHelp(url, attempt);
  }
}

async function attemptWithHelp<Result>(url: URL, attempt: (proxy?: string) => Promise<Result>): Promise<Result> {
  try {
    return await attempt();
  } catch (error) {
    const proxy = await findSystemProxy(url);
    if (!proxy) throw error;
    try {
      const result = await attempt(proxy);
      keepProxy(url, proxy);
      return result;
    } catch (failure) {
      // That a forgotten proxy doesn't answer explains nothing.
      throw sayWhatBlocks(failure) ? failure : error;
    }
  }
}

let asking: Promise<string | undefined> | undefined;

/** Only for encrypted connections: of these, the proxy learns nothing but the host. */
export async function findSystemProxy(url: URL): Promise<string | undefined> {
  if (url.protocol !== "https:" || isExcepted(url) || chosen().encrypted) return undefined;
  asking ??= import("./system-proxy-detector.ts")
    .then(({ detectSystemProxy }) => detectSystemProxy())
    .then(({ proxyUrl }) => (isUsableProxy(proxyUrl) ? forHttpClient(proxyUrl) : undefined))
    .finally(() => {
      asking = undefined;
    });
  return asking;
}
