// The one request channel of the account pages. A request is a strict record named by its `action`; a failure comes
// back as a reply with `ok` false and never rejects the call.
import * as z from "zod";
import {
  type GrowthOverview,
  MEMORY_TOPICS,
  type PersonalAccountSnapshot,
  type PersonalMemoryState,
  type PersonalUsageSnapshot,
} from "../types/personal.ts";
import type { TokenActivity } from "../types/token-activity.ts";

export const PERSONAL_CHANNEL = "personal:request";

const username = z.string().min(3).max(80);
const password = z.string().min(8).max(128);
const email = z.email();
const challenge = z.string().min(32).max(64);
const sixDigits = z.string().regex(/^[0-9]{6}$/);
const order = z.string().regex(/^[0-9a-f]{32}$/);
const giftCode = z
  .string()
  .trim()
  .regex(/^[A-Za-z0-9]{6,32}$/);
const revision = z.int().min(0);
const day = z.string().regex(/^[0-9]{4}-[0-9]{2}-[0-9]{2}$/);

function action<Name extends string, Fields extends z.ZodRawShape>(name: Name, fields: Fields) {
  return z.strictObject({ action: z.literal(name), ...fields });
}

export const personalRequestSchema = z.discriminatedUnion("action", [
  action("snapshot", {}),

  action("login", { username, password }),
  action("register", {
    username,
    password,
    display_name: z.string().trim().min(1).max(200),
    email,
    phone: z.string().trim().min(1).max(40),
    request_id: challenge,
    code: sixDigits,
  }),
  action("email-code", { email, purpose: z.enum(["register", "password-reset"]) }),
  action("password-reset", { request_id: challenge, code: sixDigits, password }),

  action("email-current-request", { current: password }),
  action("email-current-confirm", { request_id: challenge, code: sixDigits }),
  action("password", { current: password, password }),
  action("logout", {}),

  action("quota", {}),
  action("models", {}),
  action("payments", {}),
  action("payment-create", {
    amount: z.int().min(1).max(10_000),
    intent: z.string().regex(/^[A-Za-z0-9-]{8,64}$/),
  }),
  action("payment-verify", { order }),
  action("payment-cancel", { order }),
  action("growth", {}),
  action("redeem", { code: giftCode }),
  action("invite-bind", { code: giftCode }),
  action("token-activity", { timezone: z.string().min(1).max(100) }),
  action("work-usage", { session_ids: z.array(z.string().min(1).max(128)).min(1).max(200) }),

  action("memory", {}),
  action("memory-settings", { revision, enabled: z.boolean().optional(), automatic: z.boolean().optional() }),
  action("memory-update", {
    revision,
    id: z.uuid(),
    content: z.string().trim().min(1).max(500),
    topic: z.enum(MEMORY_TOPICS),
  }),
  action("memory-delete", { revision, id: z.uuid() }),
  action("memory-history", { id: z.uuid() }),

  action("usage-records", { date: day.optional() }),
  action("usage-records-enable", { enabled: z.boolean() }),
  action("usage-records-export", { date: day }),
  action("usage-records-clear", { date: day }),
]);

export type PersonalRequest = z.infer<typeof personalRequestSchema>;

/** The answer to a successful request. Its members depend on the action. */
export interface PersonalSuccess {
  ok: true;
  snapshot?: PersonalAccountSnapshot;
  /** True if the account has changed, so that the program restarts. */
  restarting?: true;
  message?: string;
  /** Identifies the e-mail with the code. The next request must contain it as `request_id`. */
  challengeId?: string;
  /** In seconds. */
  expiresIn?: number;
  retryAfterSeconds?: number;
  memory?: PersonalMemoryState;
  /** The versions of one memory entry, as the service returns them. */
  memoryHistory?: unknown;
  usageRecords?: PersonalUsageSnapshot;
  tokenActivity?: TokenActivity;
  workUsage?: { used_cny: string };
  growth?: GrowthOverview;
}

export interface PersonalFailure {
  ok: false;
  /** A text for the person. */
  error: string;
  /** The state of the account after a failed payment request. */
  snapshot?: PersonalAccountSnapshot;
}

export type PersonalResponse = PersonalSuccess | PersonalFailure;

export interface PersonalRequests {
  [PERSONAL_CHANNEL]: { args: [request: PersonalRequest]; reply: PersonalResponse };
}

/** The object that all pages find as the global `personalAPI`. */
export interface PersonalAPI {
  /** If the request is refused, the call isn't rejected, but `ok` is false in the answer. */
  request(request: PersonalRequest): Promise<PersonalResponse>;
  /** Returns a function that ends the subscription. */
  onChange(callback: (snapshot: PersonalAccountSnapshot) => void): () => void;
}
