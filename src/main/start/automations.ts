// The scheduled tasks at start and quit.
import { TICK_INTERVAL_MS } from "../lib/automations/automation-scheduler.ts";
import { type Automations, connectAutomations, tellAutomationsChanged } from "../lib/automations/automations.ts";
import type { StartContext } from "./start-context.ts";

/** A test of the whole program doesn't wait half a minute for a task. */
const TEST_TICK_INTERVAL_MS = 1000;

let automations: Automations | undefined;

export function connectScheduledTasks({ host, services: { agents, bots } }: StartContext): void {
  automations = connectAutomations({
    agents,
    now: Date.now,
    tickMs: host.app.test ? TEST_TICK_INTERVAL_MS : TICK_INTERVAL_MS,
    sendCard(botId, chatId, card) {
      const sent = bots.feishu.sendCardToChat(botId, chatId, card);
      bots.lastWords.hold(sent);
      return sent;
    },
  });
}

export function deleteProjectAutomations(projectId: string): void {
  const deleted = automations?.store.deleteAutomations(({ workspaceId }) => workspaceId === projectId);
  if (deleted) tellAutomationsChanged();
}

export const startScheduler = () => automations?.scheduler.startScheduler();
export const stopScheduler = () => automations?.scheduler.stopScheduler();
