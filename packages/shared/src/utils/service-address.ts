// What the addresses of the personal cloud's services have in common.

interface Address {
  protocol: string;
  hostname: string;
  pathname: string;
}

/** The names of this computer. */
export const LOOPBACK_HOSTS: readonly string[] = ["localhost", "127.0.0.1", "[::1]"];

export function isLoopback({ hostname }: Pick<Address, "hostname">): boolean {
  return LOOPBACK_HOSTS.includes(hostname);
}

/** Whether a credential may be sent there: nobody can read it on its way. */
export function keepsCredentials(address: Omit<Address, "pathname">): boolean {
  return address.protocol === "https:" || (address.protocol === "http:" && isLoopback(address));
}

/** The path below which all of a gateway's services lie. Model channels may store the address of one of them. */
export function gatewayPath({ pathname }: Pick<Address, "pathname">): string {
  return pathname.replace(/\/(?:messages|chat\/completions|responses)\/?$/, "").replace(/\/$/, "");
}
