// What is paused and stopped when the program quits, in this order.

import { flushPersonalUsage } from "../../personal/store.ts";
import { stopAllGenerations } from "../lib/chat/running-replies.ts";
import { stopChatToolsWatcher } from "../lib/chat-tools/tools-watcher.ts";
import { stopFeishuSyncSleepBlocker } from "../lib/feishu/sleep-blocker.ts";
import { removeUnfinishedArchives } from "../lib/migration/unfinished-archives.ts";
import { refuseChatRuns, stopAllBridges } from "./bots.ts";
import { PAUSE_STEPS } from "./hold-work.ts";
import type { QuitSteps } from "./quit.ts";

export const QUIT_STEPS: QuitSteps = {
  suspend: [
    { name: "refuseChatRuns", run: refuseChatRuns },
    ...PAUSE_STEPS,
    { name: "flushPersonalUsage", run: () => flushPersonalUsage() },
  ],
  cleanUp: [
    { name: "stopAllGenerations", run: stopAllGenerations },
    { name: "stopWorkspaceWatcher", run: ({ services }) => services.watcher.stop() },
    { name: "stopChatToolsWatcher", run: stopChatToolsWatcher },
    { name: "stopBridgeSelfHealing", run: ({ services }) => services.bots.registry.stopBridgeSelfHealing() },
    { name: "stopAllBridges", run: stopAllBridges },
    { name: "disposeRemoteControl", run: ({ services }) => services.remote.dispose() },
    { name: "stopFeishuSyncSleepBlocker", run: stopFeishuSyncSleepBlocker },
    { name: "disposePiMcpConnections", run: ({ services }) => services.mcpServers.dispose() },
    { name: "endCapture", run: ({ host }) => host.capture.end() },
    { name: "disposeManagedBrowser", run: ({ services }) => services.browser.dispose() },
    { name: "shutdownComputerUseDriver", run: ({ services }) => services.computerUse.shutdownDriver() },
    { name: "cleanupUpdater", run: ({ updater }) => updater.stop() },
    { name: "removeUnfinishedArchives", run: removeUnfinishedArchives },
    {
      name: "unregisterAllGlobalShortcuts",
      run: ({ services }) => services.atHand.shortcuts.unregisterAllGlobalShortcuts(),
    },
    {
      name: "destroyQuickTaskWindow",
      run: async ({ services }) => (await services.atHand.quickTask.ifLoaded())?.destroyQuickTaskWindow(),
    },
    {
      name: "destroyVoiceDictationWindow",
      run: async ({ services }) => (await services.atHand.dictation.ifLoaded())?.destroyVoiceDictationWindow(),
    },
    { name: "destroyTray", run: ({ tray }) => tray.close() },
  ],
};
