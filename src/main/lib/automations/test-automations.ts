// The scheduled tasks on the agent services of a test, with a clock that the test sets.
import type { CreateAutomationInput } from "@velmora/shared/types/automation.ts";
import { onTestFinished } from "vitest";
import type { FeishuCard } from "../feishu/message-cards.ts";
import { CHANNEL, openTestWorld, WORKSPACE } from "../orchestrator/test-agent-services.ts";
import { reply, type Script } from "../orchestrator/test-scripted-adapter.ts";
import { Automations } from "./automations.ts";

export const MINUTE = 60_000;
export const DAY = 24 * 60 * MINUTE;

export const TASK: CreateAutomationInput = {
  name: "晨报",
  prompt: "整理邮件",
  scheduleType: "interval",
  intervalMinutes: 10,
  channelId: CHANNEL.id,
  modelId: "m1",
  workspaceId: WORKSPACE.id,
};

/** Ends with the test. */
export function openAutomations(...scripts: Script[]) {
  const world = openTestWorld({ scripts: scripts.length > 0 ? scripts : [reply("好了")] });
  const seen = { now: new Date("2027-03-15T10:00").getTime(), cards: [] as [string, FeishuCard][] };
  const automations = new Automations({
    agents: world,
    now: () => seen.now,
    tickMs: 5,
    async sendCard(_botId, chatId, card) {
      if (chatId === "gone") throw new Error("飞书 Bot 未连接");
      if (chatId === "narrow" && JSON.stringify(card).length > 10_000) throw new Error("card is too large");
      seen.cards.push([chatId, card]);
    },
  });
  const { store, scheduler } = automations;
  onTestFinished(() => {
    scheduler.stopScheduler();
    world[Symbol.dispose]();
  });
  return {
    world,
    automations,
    store,
    scheduler,
    seen,
    changes: () => world.page.sentOn("automation:changed").length,
    create: (fields: Partial<CreateAutomationInput> = {}) => store.createAutomation({ ...TASK, ...fields }).id,
    task: (id: string) => store.getAutomation(id)!,
    /** Gives the run's record. */
    async run(id: string) {
      await scheduler.runAutomationNow(id);
      return store.getAutomation(id)!.runHistory[0]!;
    },
  };
}
