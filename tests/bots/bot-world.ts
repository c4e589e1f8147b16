// Runs the bots inside the test's own process, with the real services and SDKs, a scripted adapter and simulated
// platforms.
import { format } from "node:util";
import type { SaveDingTalkBotInput, SaveFeishuBotInput } from "@velmora/shared/types/chat-bridges.ts";
import { expect, vi } from "vitest";
import { agentRunHandlers } from "../../src/main/ipc/agent-runs.ts";
import { agentSessionHandlers } from "../../src/main/ipc/agent-sessions.ts";
import { type IpcContext, registerHandlers } from "../../src/main/ipc/handlers.ts";
import { saveWeChatCredentials } from "../../src/main/lib/bridges/wechat-config.ts";
import { installSecureStorage } from "../../src/main/lib/models/safe-storage.ts";
import { CHANNEL, openTestWorld } from "../../src/main/lib/orchestrator/test-agent-services.ts";
import { answer, result, type Script } from "../../src/main/lib/orchestrator/test-scripted-adapter.ts";
import { updateSettings } from "../../src/main/lib/settings/settings-service.ts";
import { getModelChannelsPath } from "../../src/main/lib/storage/config-paths.ts";
import { writeJsonFileAtomic } from "../../src/main/lib/storage/safe-file.ts";
import { createBots, refuseChatRuns, stopAllBridges } from "../../src/main/start/bots.ts";
import type { StartContext } from "../../src/main/start/start-context.ts";
import { DINGTALK_APP, DINGTALK_OWNER } from "./dingtalk-platform.ts";
import { FEISHU_APP, FEISHU_OWNER } from "./feishu-platform.ts";
import { startPlatformServer } from "./platform-server.ts";
import { WECHAT_LOGIN } from "./wechat-platform.ts";

export type BotWorld = Awaited<ReturnType<typeof openBotWorld>>;

export async function openBotWorld(...scripts: Script[]) {
  const server = await startPlatformServer();
  const logged: string[] = [];
  for (const method of ["log", "info", "warn", "error"] as const) {
    vi.spyOn(console, method).mockImplementation((...values) => void logged.push(format(...values)));
  }
  const world = openTestWorld({ scripts });
  const { host } = world;
  vi.stubEnv("VELMORA_PERSONAL_TEST_HOME", world.root);
  vi.stubEnv("VELMORA_BOT_TEST_ORIGIN", server.origin);
  installSecureStorage(host.secrets);
  const models = [...CHANNEL.models, { id: "m2", name: "M2", enabled: true }];
  writeJsonFileAtomic(getModelChannelsPath(), { version: 2, channels: [{ ...CHANNEL, models }] });
  updateSettings({ agentChannelId: CHANNEL.id, agentModelId: "m1" });

  const getMainWindow = () => host.windows.first();
  const startBots = () => createBots({ agents: world, getMainWindow }, host.power);
  const bots = startBots();
  const allBots = [bots];
  const { hooks } = world.services;
  hooks.bots = bots.hooks;
  const context = {
    host,
    getMainWindow,
    services: { agents: world, hooks, bots, previews: { ifLoaded: async () => undefined } },
  } as unknown as IpcContext & StartContext;
  for (const family of [agentSessionHandlers, agentRunHandlers]) registerHandlers(host.channel, family(context));
  const fields = { name: "小助手", enabled: true };

  return {
    ...world,
    server,
    bots,
    log: () => logged.join("\n"),
    /** Returns the prompts of all runs. */
    prompts: () => world.adapter.queries.map(({ prompt }) => prompt ?? ""),
    /** These functions return the bot's id after it has connected. */
    async connectFeishu(changes?: Partial<SaveFeishuBotInput>) {
      const { id } = bots.feishu.saveBot({ ...fields, ...FEISHU_APP, allowedSenderIds: [FEISHU_OWNER], ...changes });
      await expect.poll(() => bots.feishu.getStates().bots[id]?.status).toBe("connected");
      return id;
    },
    async connectDingTalk(changes?: Partial<SaveDingTalkBotInput>) {
      const { id } = bots.dingtalk.saveBot({
        ...fields,
        ...DINGTALK_APP,
        allowedSenderIds: [DINGTALK_OWNER],
        ...changes,
      });
      await expect.poll(() => bots.dingtalk.getStates().bots[id]?.status).toBe("connected");
      return id;
    },
    async connectWeChat(changes?: Partial<typeof WECHAT_LOGIN>) {
      saveWeChatCredentials({ ...WECHAT_LOGIN, ...changes });
      await bots.wechat.start();
    },
    async quit() {
      refuseChatRuns(context);
      await world.agent.suspendAllAgents();
      await stopAllBridges(context);
    },
    /** Starts the bots again as after a kill, so that the old ones couldn't inform anyone. */
    async restartAfterKill() {
      await bots.lastWords.close(0);
      bots.registry.stopAllBridges();
      await world.agent.suspendAllAgents();
      const next = startBots();
      allBots.push(next);
      next.registry.startAllBridges();
    },
    async [Symbol.asyncDispose]() {
      bots.registry.stopBridgeSelfHealing();
      for (const { registry } of allBots) registry.stopAllBridges();
      await world.agent.suspendAllAgents();
      await server[Symbol.asyncDispose]();
      world[Symbol.dispose]();
      vi.unstubAllEnvs();
      vi.restoreAllMocks();
    },
  };
}

/** A run that says something first, and only ends when the test lets it. */
export function heldRun(first: string, last: string): Script & { go(): void } {
  const gate = Promise.withResolvers<void>();
  const script: Script = async ({ push, signal }) => {
    signal.addEventListener("abort", () => gate.resolve());
    push(answer(first));
    await gate.promise;
    push(answer(last));
    push(result());
  };
  return Object.assign(script, { go: () => gate.resolve() });
}

export const failingRun: Script = ({ push }) => {
  push(answer("", { error: { message: "模型拒绝了请求", errorType: "provider_error" } }));
  push(result({ subtype: "error_during_execution", errors: ["模型拒绝了请求"] }));
};

/** Saves "对花生过敏" in the personal memory, and then goes on with `end`. */
export function rememberingRun(end: Script): Script {
  return (run) => {
    const call = { type: "tool_use" as const, id: "m", name: "memory_write", input: {} };
    run.push(answer("", { message: { content: [call] } }));
    run.push({
      type: "user",
      parent_tool_use_id: null,
      message: { content: [{ type: "tool_result", tool_use_id: "m", content: "" }] },
      tool_use_result: { entry: { content: "对花生过敏" } },
    });
    return end(run);
  };
}

/** Sends something to a chat, and returns the next `count` messages that the bot shows there. */
export async function answersTo(shown: () => string[], send: () => unknown, count = 1): Promise<string[]> {
  const before = shown().length;
  send();
  await expect.poll(() => shown().length, { interval: 10 }).toBeGreaterThanOrEqual(before + count);
  return shown().slice(before);
}
