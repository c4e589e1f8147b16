// A service in a temporary folder of its own, and a person who uses it.
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { onTestFinished } from "vitest";
import { type LocalServiceOptions, startLocalService } from "./service.ts";

export interface Reply {
  status: number;
  headers: Headers;
  // biome-ignore lint/suspicious/noExplicitAny: replies of all paths
  body: any;
}

export interface TestService {
  origin: string;
  folder: string;
  call(method: string, path: string, body?: unknown, token?: string): Promise<Reply>;
  /** Ends it, and starts another one in the same folder. */
  restart(): Promise<void>;
}

/** Ends with the test. `models` becomes "models.json". */
export async function openService(
  options: Partial<LocalServiceOptions> & { models?: unknown } = {},
): Promise<TestService> {
  const folder = mkdtempSync(join(tmpdir(), "velmora-service-"));
  if (options.models) writeFileSync(join(folder, "models.json"), JSON.stringify(options.models));
  const start = () => startLocalService({ dataDir: folder, env: {}, ...options });
  let service = await start();
  onTestFinished(async () => {
    await service.close();
    // Gives kept connections time to close, since the next service may use the same port.
    for (let moment = 0; moment < 3; moment++) await setImmediate();
    rmSync(folder, { recursive: true, force: true });
  });
  return {
    origin: service.origin,
    folder,
    call: callerOf(service.origin),
    async restart() {
      await service.close();
      service = await start();
    },
  };
}

export function callerOf(origin: string): TestService["call"] {
  return async (method, path, body, token) => {
    const reply = await fetch(origin + path, {
      method,
      // A kept connection would break at the restart.
      headers: { connection: "close", ...(token && { authorization: `Bearer ${token}` }) },
      body: body === undefined ? undefined : JSON.stringify(body),
    });
    const text = await reply.text();
    return { status: reply.status, headers: reply.headers, body: text ? JSON.parse(text) : undefined };
  };
}

export interface Person {
  user: { id: number; username: string; email: string; email_verified: boolean };
  access_token: string;
  refresh_token: string;
}

export const PASSWORD = "secret-pass-1";

type Owned = Pick<TestService, "call" | "folder">;

export async function registerPerson(service: Owned, username = "lin"): Promise<Person> {
  const email = `${username}@example.com`;
  const proof = await askToRegister(service, email);
  const input = { username, password: PASSWORD, display_name: "林", email, phone: "1", ...proof };
  return (await service.call("POST", "/api/auth/register", input)).body;
}

/** Reads the code in the log, as only the service's owner can. */
export async function askToRegister({ call, folder }: Owned, email: string) {
  const { request_id } = (await call("POST", "/api/auth/email/register-code", { email })).body;
  const log = readFileSync(join(folder, "service.log"), "utf8");
  return { request_id, code: new RegExp(`注册验证码 (\\d{6}) request=${request_id}`).exec(log)?.[1] ?? "" };
}

/** The code as a person reads it in the reply. */
export function proofIn({ body }: Reply): { request_id: string; code: string } {
  return { request_id: body.request_id, code: /\d{6}$/.exec(body.message)?.[0] ?? "" };
}

/** A session credential, as a run gets it, and what ends it. */
export async function authorize(
  { call }: Pick<TestService, "call">,
  person: Person,
  model_id: string,
  reference = "session-1",
) {
  const { access_token: token, refresh_token } = person;
  const root = await call("POST", "/api/model-cloud/keys", { payer: "personal", model_id, refresh_token }, token);
  const { key_id } = root.body;
  const work = await call("POST", "/api/model-cloud/work-items", { key_id, reference, label: "工作" }, token);
  const grant = await call("POST", `/api/model-cloud/work-items/${work.body.id}/credentials`, { key_id }, token);
  return { rootId: key_id, keyId: grant.body.key_id, apiKey: grant.body.api_key, baseUrl: grant.body.base_url };
}
