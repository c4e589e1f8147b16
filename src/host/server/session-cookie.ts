// The cookie by which the server knows the browser that it works for. Without it nobody sees a page.
import { randomBytes, timingSafeEqual } from "node:crypto";
import type { IncomingMessage } from "node:http";

export interface SessionCookie {
  name: string;
  value: string;
}

/** Each has a name of its own: a browser may show two programs, and cookies know no ports. */
export function sessionCookie(value: string): SessionCookie {
  return { name: `velmora-${value.slice(0, 8)}`, value };
}

export const newSecret = (): string => randomBytes(24).toString("hex");

export function hasCookie(request: IncomingMessage, { name, value }: SessionCookie): boolean {
  return (request.headers.cookie ?? "").split("; ").some((cookie) => isSecret(cookie, `${name}=${value}`));
}

/** Takes the same time wherever the two texts differ. */
export function isSecret(given: string, secret: string): boolean {
  const [left, right] = [Buffer.from(given), Buffer.from(secret)];
  return left.length === right.length && timingSafeEqual(left, right);
}
