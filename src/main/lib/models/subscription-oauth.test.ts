import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import type { ModelProvider } from "@velmora/shared/types/model-channel.ts";
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";
import {
  getModelChannelPlanQuota,
  refreshXaiOAuthCredentialsSerial,
  rememberXaiOAuthCredentials,
  resolveCodexOAuthCredentials,
  resolveXaiOAuthCredentials,
} from "./subscription-oauth.ts";
import { refreshCodexOAuth, refreshXaiOAuth } from "./subscription-refresh.ts";
import { testSecrets, useTestModelChannels, writeModelChannelFile } from "./test-model-channels.ts";

/** Codex reads the account out of its token. */
const claims = { "https://api.openai.com/auth": { chatgpt_account_id: "account-1" } };
const token = `x.${Buffer.from(JSON.stringify(claims)).toString("base64url")}.x`;

const asked: string[] = [];
const server = createServer(async (request, response) => {
  let body = "";
  for await (const piece of request) body += piece;
  asked.push(new URLSearchParams(body).get("refresh_token") ?? "");
  const answer = { access_token: token, refresh_token: "next", expires_in: 3600 };
  response.writeHead(200, { "content-type": "application/json" }).end(JSON.stringify(answer));
});

let remove: () => void;

beforeAll(async () => {
  ({ remove } = useTestModelChannels());
  vi.spyOn(console, "log").mockImplementation(() => {});
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  const direct = globalThis.fetch;
  // The providers' token services have fixed addresses.
  vi.stubGlobal("fetch", (_url: string, init: RequestInit) => direct(`http://127.0.0.1:${port}/token`, init));
});

beforeEach(() => {
  asked.length = 0;
});

afterAll(() => {
  vi.unstubAllGlobals();
  server.close();
  remove();
});

function storeLogin(provider: ModelProvider, expiresIn: number, access = "old") {
  const login = JSON.stringify({ access, refresh: "stored", expires: Date.now() + expiresIn });
  const apiKey = Buffer.from(testSecrets.encrypt(login)).toString("base64");
  writeModelChannelFile({
    version: 5,
    channels: [{ id: "c", name: "Old", provider, baseUrl: "", apiKey, models: [] }],
  });
}

test("an expired login is renewed", async () => {
  expect(await refreshCodexOAuth("r1")).toMatchObject({ access: token, refresh: "next", accountId: "account-1" });
  const { expires, ...renewed } = await refreshXaiOAuth("r2");
  expect(renewed).toEqual({ access: token, refresh: "next" });
  expect(expires).toBeGreaterThan(Date.now());
  expect(asked).toEqual(["r1", "r2"]);
});

test("a login that still lasts is used, and one about to end is renewed once, but never stored", async () => {
  storeLogin("openai-codex", 61_000);
  expect(await resolveCodexOAuthCredentials("c")).toMatchObject({ access: "old" });
  storeLogin("openai-codex", 59_000);
  const results = await Promise.allSettled([resolveCodexOAuthCredentials("c"), resolveCodexOAuthCredentials("c")]);
  const reason = new Error("旧自有模型已停用，请选择Velmora云模型");
  expect(results).toEqual([
    { status: "rejected", reason },
    { status: "rejected", reason },
  ]);
  expect(asked).toEqual(["stored"]);
  storeLogin("openai-codex", 61_000, "");
  await expect(resolveCodexOAuthCredentials("c")).rejects.toThrow("ChatGPT 登录凭据无效或缺失，请重新登录");
});

test("the newest xAI login serves until it ends", async () => {
  const later = { access: "new", refresh: "new", expires: Date.now() + 600_000 };
  rememberXaiOAuthCredentials("c", later);
  storeLogin("xai", 61_000);
  expect(await resolveXaiOAuthCredentials("c")).toBe(later);
  const refresh = vi.fn();
  const stored = { access: "old", refresh: "stored", expires: 0 };
  expect(await refreshXaiOAuthCredentialsSerial("c", stored, refresh)).toBe(later);
  expect(refresh).not.toHaveBeenCalled();
  await expect(resolveXaiOAuthCredentials("none")).rejects.toThrow("xAI 订阅渠道不存在或类型不匹配");
});

test("nobody is asked about a subscription's quota", async () => {
  expect(await getModelChannelPlanQuota("none")).toMatchObject({ provider: "openai", supported: false, windows: [] });
});
