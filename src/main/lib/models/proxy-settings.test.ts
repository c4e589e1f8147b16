import { readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ProxySettings } from "@velmora/shared/types/model-channel.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getProxySettingsPath } from "../storage/config-paths.ts";
import { redactProxyUrl } from "./proxy-address.ts";
import { describeSystemProxy, getEffectiveProxyUrl, getProxySettings, saveProxySettings } from "./proxy-settings.ts";
import { installSecureStorage } from "./safe-storage.ts";
import { useTestModelChannels } from "./test-model-channels.ts";

let root: string;
let remove: () => void;
const logged: unknown[] = [];

beforeEach(() => {
  ({ root, remove } = useTestModelChannels());
  logged.length = 0;
  for (const method of ["log", "warn", "error"] as const) {
    vi.spyOn(console, method).mockImplementation((...line) => void logged.push(...line));
  }
});

afterEach(() => {
  vi.restoreAllMocks();
  remove();
});

const save = (manualUrl: string, changes: Partial<ProxySettings> = {}) =>
  saveProxySettings({ enabled: true, mode: "manual", manualUrl, ...changes });
const shown = async () => (await getProxySettings()).manualUrl;

test("without a choice there is no proxy", async () => {
  expect(await getProxySettings()).toEqual({ enabled: false, mode: "system", manualUrl: "" });
  expect(await getEffectiveProxyUrl()).toBeUndefined();
  await save("  ");
  expect(await getEffectiveProxyUrl()).toBeUndefined();
});

test("a file that was written by hand needs only the fields that it uses", async () => {
  const write = (settings: object) => writeFileSync(getProxySettingsPath(), JSON.stringify(settings));
  write({ enabled: true, mode: "system" });
  expect(await getProxySettings()).toEqual({ enabled: true, mode: "system", manualUrl: "" });
  write({ enabled: "yes", mode: "manual", manualUrl: "127.0.0.1:7890" });
  expect(await getProxySettings()).toEqual({ enabled: false, mode: "manual", manualUrl: "127.0.0.1:7890" });
});

test("an address without a password is kept as it was written", async () => {
  await save(" 127.0.0.1:7890 ");
  expect(await shown()).toBe(" 127.0.0.1:7890 ");
  expect(await getEffectiveProxyUrl()).toBe("127.0.0.1:7890");
});

test("a password is found in no file, no log and no page, yet reaches the proxy", async () => {
  const older = { enabled: true, mode: "manual", manualUrl: "http://me:pa/ss@proxy.test:80" };
  writeFileSync(getProxySettingsPath(), JSON.stringify(older));
  const withPassword = "http://me:pa%2Fss@proxy.test/";
  expect(await getEffectiveProxyUrl()).toBe(withPassword);

  await saveProxySettings(await getProxySettings());
  expect(await shown()).toBe("http://***:***@proxy.test:80");
  expect(await getEffectiveProxyUrl()).toBe(withPassword);
  await save("http://***:***@proxy.test:81");
  expect(await getEffectiveProxyUrl()).toBe("http://me:pa%2Fss@proxy.test:81/");
  await save("***:new@proxy.test:81");
  expect(await getEffectiveProxyUrl()).toBe("http://me:new@proxy.test:81/");

  const system = { platform: "linux", env: { HTTPS_PROXY: "http://me:pa/ss@proxy.test:80" } };
  const proxyUrl = "http://***:***@proxy.test:80";
  expect(await describeSystemProxy(system)).toEqual({
    success: true,
    proxyUrl,
    message: `检测到系统代理: ${proxyUrl}`,
  });

  const files = readdirSync(root).filter((name) => name.startsWith("proxy-settings"));
  const texts = [...files.map((name) => readFileSync(join(root, name), "utf8")), JSON.stringify(logged)];
  for (const text of texts) expect(text).not.toMatch(/pa(\/|%2F)ss|:new/);
  if (process.platform !== "win32") expect(statSync(getProxySettingsPath()).mode & 0o777).toBe(0o600);

  await save("http://***:***@other.test");
  expect(await getEffectiveProxyUrl()).toBe("http://other.test");
});

test("without secure storage a password is refused, and the rest can still be changed", async () => {
  await save("http://me:secret@proxy.test");
  installSecureStorage(undefined);
  expect(await getEffectiveProxyUrl()).toBe("http://proxy.test");
  await expect(save("http://me:other@proxy.test")).rejects.toThrow("保存代理配置失败");
  await saveProxySettings({ ...(await getProxySettings()), enabled: false });
  expect(await getEffectiveProxyUrl()).toBeUndefined();
});

test.each([
  ["socks5://me:secret@a.test:1", "socks5://***:***@a.test:1"],
  ["http://a.test", "http://a.test/"],
  ["ftp://me:secret@a.test", "[invalid proxy URL]"],
  ["me:secret@a.test:1", "[invalid proxy URL]"],
])("%s is logged as %s", (url, expected) => {
  expect(redactProxyUrl(url)).toBe(expected);
});
