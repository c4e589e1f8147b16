// Connects the scheduled tasks with the agents that run them and the chats that are told the results.
import type { Bots } from "../ipc/handlers.ts";
import { TICK_INTERVAL_MS } from "../lib/automations/automation-scheduler.ts";
import { Automations } from "../lib/automations/automations.ts";
import type { AgentServices } from "../lib/run/contracts.ts";

/** Shorter in tests, so that they don't have to wait half a minute for a task. */
const TEST_TICK_INTERVAL_MS = 1000;

export function createAutomations(agents: AgentServices, { feishu, lastWords }: Bots, isTest: boolean): Automations {
  return new Automations({
    agents,
    now: Date.now,
    tickMs: isTest ? TEST_TICK_INTERVAL_MS : TICK_INTERVAL_MS,
    sendCard(botId, chatId, card) {
      const sent = feishu.sendCardToChat(botId, chatId, card);
      lastWords.hold(sent);
      return sent;
    },
  });
}
