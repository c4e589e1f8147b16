// Requests of a login use the person's proxy too, except for those to this machine, which a proxy can't reach.
import { LOOPBACK_HOSTS } from "@velmora/shared/utils/service-address.ts";
import { getEffectiveProxyUrl } from "./proxy-settings.ts";
import { readNoProxyEnvironment, runWithPiRequestProxyScope } from "./request-proxy.ts";

export function buildOAuthNoProxy(noProxy: string | undefined = readNoProxyEnvironment()): string {
  if (noProxy === "*") return noProxy;
  const hosts = (noProxy ?? "").split(",").map((host) => host.trim());
  return [...new Set([...hosts.filter(Boolean), ...LOOPBACK_HOSTS])].join(",");
}

export async function runWithOAuthProxyScope<T>(operation: () => T | Promise<T>): Promise<T> {
  const proxyUrl = await getEffectiveProxyUrl();
  return runWithPiRequestProxyScope({ proxyUrl, noProxy: buildOAuthNoProxy() }, operation);
}
