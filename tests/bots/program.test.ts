// Tests the bots in the whole program: connecting them on the pages, using them from the simulated platforms, and
// restoring them after a kill.
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { findProcessesByCommand } from "../../scripts/processes.ts";
import { createGate } from "../app/gate.ts";
import { launchApp, signIn } from "../app/index.ts";
import { personAt } from "../app/person.ts";
import { DINGTALK_APP, DINGTALK_OWNER, DINGTALK_TOKEN, WEBHOOK_KEY } from "./dingtalk-platform.ts";
import { FEISHU_APP, FEISHU_TOKEN } from "./feishu-platform.ts";
import { PICTURE } from "./platform.ts";
import { startPlatformServer } from "./platform-server.ts";
import { WECHAT_LOGIN } from "./wechat-platform.ts";

const SECRETS = [
  FEISHU_APP.appSecret,
  FEISHU_TOKEN,
  DINGTALK_APP.clientSecret,
  DINGTALK_TOKEN,
  WEBHOOK_KEY,
  WECHAT_LOGIN.botToken,
];
const PATIENTLY = { timeout: 60_000 };

/** Replaces the system's program that keeps the computer awake while it is running. */
function fakeSleepBlocker() {
  const folder = mkdtempSync(join(tmpdir(), "velmora-inhibit-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  writeFileSync(join(folder, "systemd-inhibit"), "#!/bin/sh\ncat\n", { mode: 0o755 });
  return {
    PATH: folder + delimiter + process.env.PATH,
    isHeld: async () => (await findProcessesByCommand(folder)).length > 0,
  };
}

test("a person connects three bots, works with them, and they are connected again after a kill", {
  timeout: 300_000,
}, async () => {
  await using platforms = await startPlatformServer();
  const { feishu, dingtalk, wechat } = platforms;
  const blocker = fakeSleepBlocker();
  await using app = await launchApp({ env: { VELMORA_BOT_TEST_ORIGIN: platforms.origin, PATH: blocker.PATH } });
  await signIn(app);
  const lin = personAt(app);
  const lastOf = (shown: () => string[]) => expect.poll(() => shown().at(-1), PATIENTLY);
  const platform = (name: string) =>
    app.page.getByRole("navigation", { name: "消息平台" }).getByRole("button", { name });
  const turnsGreen = (name: string) => platform(name).getByRole("img", { name: "连接就绪" }).waitFor();
  const choose = async (field: string, option: string) => {
    await app.page.getByRole("combobox", { name: field, exact: true }).click();
    await app.page.getByRole("option", { name: option }).click();
  };
  async function openHub(name: string) {
    await lin.button("工具与设置").click();
    await app.page.getByRole("menuitem", { name: "手机连接" }).click();
    await platform(name).click();
  }
  const closeHub = () => lin.button("收起工作偏好").click();

  // Feishu and WeChat are connected with a code, and DingTalk by typing the credentials.
  await openHub("飞书消息");
  await lin.button("扫码准备连接").click();
  await app.page.getByAltText("准备飞书应用用的连接码").waitFor();
  feishu.scan = "confirmed";
  await lin.button("关闭").click();
  await turnsGreen("飞书消息");

  await platform("微信消息").click();
  await lin.button("拿手机扫码连接").click();
  await app.page.getByAltText("连接微信用的二维码").waitFor();
  Object.assign(wechat, { scan: "need_verifycode", digits: "4711" });
  const digits = app.page.getByLabel("手机上显示的数字");
  await digits.fill("1147");
  await digits.press("Enter");
  await app.page.getByText("数字不对，请照手机上显示的再输一次").waitFor();
  await digits.fill("4711");
  await lin.button("确认数字").click();
  await app.page.getByText("扫描完成，请到手机上确认连接").waitFor();
  wechat.scan = "confirmed";
  await turnsGreen("微信消息");

  await platform("钉钉消息").click();
  await lin.button("加入一个消息连接").click();
  const secret = app.page.getByLabel("Client Secret (AppSecret)");
  await app.page.getByLabel("Client ID (AppKey)").fill(DINGTALK_APP.clientId);
  await secret.fill("wrong");
  await lin.button("确认能否接通").click();
  await app.page.getByRole("alert").getByText("连接失败: 钉钉拒绝了连接").waitFor();
  await secret.fill(DINGTALK_APP.clientSecret);
  await lin.button("记下连接信息").click();
  await turnsGreen("钉钉消息");

  // Until the owner's id has been entered on the card, the bot treats the owner like a stranger.
  dingtalk.say("你好");
  await lastOf(() => dingtalk.shown()).toContain(`加入你的 ID：${DINGTALK_OWNER}`);
  await app.page.getByRole("button", { name: "钉钉工作伙伴1" }).click();
  expect([await secret.inputValue(), await secret.getAttribute("placeholder")]).toEqual(["", "已保存，留空则不修改"]);
  await app.page.getByLabel("允许使用的成员 ID").fill(`someone，${DINGTALK_OWNER}`);
  const connections = dingtalk.connections;
  await lin.button("记下连接信息").click();
  await expect.poll(() => [dingtalk.connections, dingtalk.sockets.size]).toEqual([connections + 1, 1]);
  await closeHub();

  // Sends a picture on each platform. Feishu's card shows thinking, a tool and text.
  platforms.files.set("picture", PICTURE);
  const gate = createGate(app);
  await app.service.script({ thinking: "先看看图", tools: gate.tools }, { text: ["飞书的", "回答"] });
  feishu.send("post", {
    content: [
      [
        { tag: "text", text: "飞书的图" },
        { tag: "img", image_key: "picture" },
      ],
    ],
  });
  await lastOf(() => feishu.shown()).toMatch(/先看看图.*正在调用 `Bash`/);
  gate.open();
  await lastOf(() => feishu.shown()).toMatch(/Agent 已完成.*\*\*Bash\*\* · 完成.*飞书的回答/);
  expect(await app.service.toldToModel()).toContain("feishu-picture.png：素材编号");

  await app.service.script({ text: "钉钉的回答" });
  dingtalk.send({
    msgtype: "richText",
    content: { richText: [{ text: "钉钉的图" }, { type: "picture", downloadCode: "picture" }] },
  });
  await lastOf(() => dingtalk.shown()).toBe("钉钉的回答");
  await app.service.script({ text: "微信的回答" });
  wechat.send([{ type: 2, image_item: { media: wechat.upload(PICTURE) } }]);
  wechat.say("微信的图");
  await lastOf(() => wechat.shown()).toBe("微信的回答");
  const session = (title: string) => app.page.getByRole("button", { name: new RegExp(`^工作.* ${title}$`) });
  for (const title of ["钉钉的图", "微信的图"]) await session(title).waitFor();
  await session("飞书的图").click();
  await expect.poll(lin.reads).toEqual(["飞书的图", "飞书的回答"]);

  // Session sync.
  await openHub("飞书消息");
  expect(await blocker.isHeld()).toBe(false);
  await choose("工作同步方式", "工作进展即时送到飞书群");
  await expect.poll(blocker.isHeld).toBe(true);
  await closeHub();
  await lin.newSession();
  await app.service.script({ text: "周报写好了" });
  await lin.say("写一份周报");
  await expect.poll(() => feishu.groups, PATIENTLY).toMatchObject([{ name: "Velmora - 写一份周报" }]);
  const chatId = feishu.groups[0]!.chatId;
  await lastOf(() => feishu.shown(chatId)).toMatch(/Agent 已完成.*周报写好了/);

  // After a kill, the waiting chats are informed, and each can continue its session.
  const never = createGate(app);
  await app.service.script({ tools: never.tools }, { tools: never.tools });
  for (const platform of [dingtalk, wechat]) {
    platform.say("慢慢算");
    await lastOf(() => platform.shown()).toContain("⏳ Agent 处理中");
  }
  const logs = [app.log()];
  await app.kill("core");
  await expect.poll(blocker.isHeld).toBe(false);
  await app.restart();
  await expect
    .poll(async () => [feishu.sockets.size, dingtalk.sockets.size, await blocker.isHeld()], PATIENTLY)
    .toEqual([1, 1, true]);
  for (const platform of [dingtalk, wechat]) await lastOf(() => platform.shown()).toContain("⏹️ Agent 已中断");
  await app.service.script(
    { tools: [{ name: "mcp__feishu_chat__fetch_group_chat_history", args: {} }] },
    { text: "改短了" },
  );
  feishu.say("短一点", { chatId });
  await lastOf(() => feishu.shown(chatId)).toMatch(/Agent 已完成.*改短了/);
  expect(await app.service.toldToModel()).toMatch(/周报写好了.*没有更多历史消息/);
  dingtalk.say("/now");
  wechat.say("/now");
  await lastOf(() => dingtalk.shown()).toContain("工作: 钉钉的图");
  await lastOf(() => wechat.shown()).toContain("工作: 微信的图");

  // A chat binding is moved, archived and deleted on its tab. Another is deleted together with its workspace.
  await openHub("飞书消息");
  await turnsGreen("微信消息");
  await choose("工作同步方式", "关闭");
  await expect.poll(blocker.isHeld).toBe(false);
  await app.page.getByRole("tab", { name: "消息与工作的关联" }).click();
  await app.page
    .getByRole("article", { name: "Velmora - 写一份周报" })
    .getByRole("button", { name: "收好关联" })
    .click();
  await lin.button("已经收好（1）").waitFor();
  await choose("工作", "钉钉的图");
  await app.page.getByText("消息关联已记下").waitFor();
  await lin.button("已经收好（1）").click();
  await lin.button("取消关联").click();
  await lin.button("确认取消关联").click();
  await app.page.getByText("1 项正在使用的关联，0 项已收好的关联").waitFor();
  feishu.say("/now");
  await lastOf(() => feishu.shown()).toContain("**工作**: 钉钉的图");

  const projectRootPath = join(app.dataRoot, "site");
  mkdirSync(projectRootPath);
  const workspace = await app.page.evaluate((input) => pageBridge.createAgentWorkspace(input), {
    name: "网站",
    projectRootPath,
  });
  await app.page.evaluate(
    (workspaceId) => pageBridge.updateFeishuBinding({ chatId: "oc_direct", workspaceId }),
    workspace.id,
  );
  await app.page.evaluate((id) => pageBridge.deleteAgentWorkspace(id), workspace.id);
  expect(await app.page.evaluate(() => pageBridge.listFeishuBindings())).toEqual([]);

  const replies = await app.page.evaluate(() =>
    Promise.all([
      pageBridge.getFeishuMultiConfig(),
      pageBridge.getDecryptedFeishuSecret(),
      pageBridge.getDingTalkMultiConfig(),
      pageBridge.getDecryptedDingTalkSecret(),
      pageBridge.getWeChatConfig(),
    ]),
  );
  const stored = readdirSync(app.dataRoot, { recursive: true, encoding: "utf8" })
    .filter((path) => /(feishu|dingtalk|wechat)[^/]*\.json/.test(path))
    .map((path) => readFileSync(join(app.dataRoot, path), "utf8"));
  expect(stored.length).toBeGreaterThan(5);
  const everything = [...logs, app.log(), JSON.stringify(replies), ...stored].join("\n");
  expect(SECRETS.filter((each) => everything.includes(each))).toEqual([]);
});
