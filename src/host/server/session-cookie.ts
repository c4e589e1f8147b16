// The cookie by which the server recognises its browser. Without it, no page is served.
import { randomBytes, timingSafeEqual } from "node:crypto";
import type { IncomingMessage } from "node:http";

export interface SessionCookie {
  name: string;
  value: string;
}

/** Each program uses another name, because a browser may show two of them, and cookies don't distinguish ports. */
export function sessionCookie(value: string): SessionCookie {
  return { name: `velmora-${value.slice(0, 8)}`, value };
}

export const newSecret = (): string => randomBytes(24).toString("hex");

export function hasCookie(request: IncomingMessage, { name, value }: SessionCookie): boolean {
  return (request.headers.cookie ?? "").split("; ").some((cookie) => isSecret(cookie, `${name}=${value}`));
}

/** The time of the comparison doesn't depend on where the texts differ. */
export function isSecret(given: string, secret: string): boolean {
  const [left, right] = [Buffer.from(given), Buffer.from(secret)];
  return left.length === right.length && timingSafeEqual(left, right);
}
