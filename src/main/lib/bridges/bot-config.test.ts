import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createFakeSecrets, type FakeSecrets } from "../../../host/fake/fake-desktop.ts";
import { installSecureStorage } from "../models/safe-storage.ts";
import { getDingTalkBotBindingsPath, getDingTalkConfigPath, getFeishuConfigPath } from "../storage/config-paths.ts";
import { useTestDataRoot } from "../storage/test-data-root.ts";
import { onBotsChanged } from "./bot-store.ts";
import { createStableDingTalkBotId } from "./dingtalk-bot-identity.ts";
import { dingTalkBots, saveDingTalkBotConfig } from "./dingtalk-config.ts";
import { feishuBots, getDecryptedBotAppSecret, saveFeishuBotConfig } from "./feishu-config.ts";
import { isAllowedSender } from "./sender-gate.ts";
import {
  clearWeChatCredentials,
  getWeChatConfig,
  saveWeChatCredentials,
  updateWeChatDefaultWorkspace,
} from "./wechat-config.ts";

const FEISHU = { name: "飞", enabled: true, appId: " cli_a ", appSecret: "" };
const DINGTALK = { name: "钉", enabled: true, clientId: "a", clientSecret: "" };
const write = (path: string, value: unknown) => writeFileSync(path, JSON.stringify(value));
const read = (path: string) => JSON.parse(readFileSync(path, "utf8"));

let data: ReturnType<typeof useTestDataRoot>;
let secrets: FakeSecrets;
beforeEach(() => {
  for (const method of ["log", "warn", "error"] as const) vi.spyOn(console, method).mockImplementation(() => {});
  data = useTestDataRoot();
  secrets = createFakeSecrets();
  installSecureStorage(secrets);
});
afterEach(() => {
  vi.restoreAllMocks();
  data.remove();
});

test("tells when a chat chooses its bot's workspace, so that an open form doesn't put the old one back", () => {
  const { id } = saveDingTalkBotConfig(DINGTALK);
  const workspaces: unknown[] = [];
  onTestFinished(onBotsChanged(() => workspaces.push(dingTalkBots.find(id)?.defaultWorkspaceId)));
  dingTalkBots.setDefaultWorkspace(id, "chosen");
  expect(workspaces).toEqual(["chosen"]);
});

test("a save keeps the secret and the admitted senders that it doesn't name; its defaults only for Feishu", () => {
  const fields = { defaultModelId: "m", allowedSenderIds: [" one ", "", "one"] };
  const typed = "b,c，d、e f\ng";
  const feishu = saveFeishuBotConfig({ ...FEISHU, ...fields, appSecret: " s ", operatorOpenId: "two" });
  const { id, clientSecret } = saveDingTalkBotConfig({ ...DINGTALK, ...fields, clientSecret: "s" });
  expect(feishu).toMatchObject({ appId: "cli_a", allowedSenderIds: ["one", "two"] });
  expect(saveFeishuBotConfig({ ...FEISHU, id: feishu.id, operatorOpenId: "unknown" })).toEqual(feishu);
  expect(getDecryptedBotAppSecret(feishu.id)).toBe(" s ");
  expect(saveDingTalkBotConfig({ ...DINGTALK, id })).toEqual({
    ...DINGTALK,
    id,
    clientSecret,
    allowedSenderIds: ["one"],
  });
  expect(saveFeishuBotConfig({ ...FEISHU, id: feishu.id, allowedSenderIds: [] }).allowedSenderIds).toEqual([]);
  expect(saveFeishuBotConfig({ ...FEISHU, id: feishu.id, allowedSenderIds: [typed] }).allowedSenderIds).toEqual([
    ..."bcdefg",
  ]);
  expect(["c", "c，d", "x"].map((id) => isAllowedSender({ ...feishu, allowedSenderIds: [typed] }, id))).toEqual([
    true,
    false,
    false,
  ]);

  secrets.place = "none";
  expect(() => saveFeishuBotConfig({ ...FEISHU, appSecret: "new" })).toThrow("系统安全存储不可用");
  expect(() => saveFeishuBotConfig({ ...FEISHU, id: "gone" })).toThrow("Bot gone 不存在");
  expect(feishuBots.read().bots).toHaveLength(1);
});

test("a file of version 1 is migrated; a later or a damaged one is never wiped", () => {
  const path = getFeishuConfigPath();
  write(path, { enabled: true, appId: "cli_old", appSecret: "as stored" });
  expect(feishuBots.read()).toEqual(read(path));
  expect(read(path)).toMatchObject({
    version: 2,
    bots: [{ name: "飞书助手", appId: "cli_old", appSecret: "as stored" }],
  });

  const later = { version: 3, apps: [{ appId: "cli_new" }] };
  write(path, later);
  expect(feishuBots.read().bots).toEqual([]);
  expect(() => saveFeishuBotConfig(FEISHU)).toThrow("更新版本");
  expect(read(path)).toEqual(later);

  writeFileSync(getDingTalkConfigPath(), '{"version":2,"bots":[{');
  saveDingTalkBotConfig(DINGTALK);
  expect(readdirSync(data.root).filter((name) => name.startsWith("dingtalk.json.corrupt-"))).toHaveLength(1);
});

test("a DingTalk bot's bindings follow its id, and no two bots have one id", () => {
  const [idOfA = "", idOfB = ""] = ["a", "b"].map(createStableDingTalkBotId);
  const ids = () => dingTalkBots.read().bots.map(({ id }) => id);
  write(getDingTalkConfigPath(), { version: 2, bots: [{ ...DINGTALK, id: "old" }] });
  write(getDingTalkBotBindingsPath("old"), [{ chatId: "1" }, { chatId: "2" }]);
  write(getDingTalkBotBindingsPath(idOfB), [{ chatId: "2", isNewer: true }]);
  expect(ids()).toEqual([idOfA]);
  expect(saveDingTalkBotConfig({ ...DINGTALK, id: idOfA, clientId: "b" }).id).toBe(idOfB);
  expect(read(getDingTalkBotBindingsPath(idOfB))).toEqual([{ chatId: "1" }, { chatId: "2", isNewer: true }]);
  expect(["old", idOfA].map(getDingTalkBotBindingsPath).filter(existsSync)).toEqual([]);

  const twin = saveDingTalkBotConfig({ ...DINGTALK, clientId: "b" });
  saveDingTalkBotConfig(DINGTALK);
  // The id that belongs to its client id is used by another bot.
  saveDingTalkBotConfig({ ...DINGTALK, id: twin.id });
  expect(ids()).toEqual([idOfB, expect.stringMatching(/^[0-9a-f-]{36}$/), idOfA]);
});

test("after a WeChat logout no file holds the token", () => {
  const { credentials } = saveWeChatCredentials({ botToken: "t", ilinkBotId: "b", baseUrl: "", ilinkUserId: "u" });
  updateWeChatDefaultWorkspace("w");
  const holders = () =>
    readdirSync(data.root)
      .filter((name) => name.startsWith("wechat"))
      .filter((name) => readFileSync(join(data.root, name), "utf8").includes(credentials!.botToken));
  expect(holders()).toHaveLength(2);
  clearWeChatCredentials();
  expect([holders(), getWeChatConfig()]).toEqual([[], { enabled: false, credentials: null }]);
});
