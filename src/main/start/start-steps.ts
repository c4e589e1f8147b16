// The steps of the start, in their order. To add a service, add a row at the right place.

import { setVelmoraVersion } from "@velmora/core/providers/user-agent.ts";
import { completeEnvironment } from "../../host/start-state.ts";
import { registerIpcHandlers } from "../ipc/index.ts";
import { registerPersonalDesktopIpc } from "../ipc/personal.ts";
import { listAttachedFolders } from "../lib/access/named-folders.ts";
import { removeProviderVariables } from "../lib/environment/provider-variables.ts";
import { initializeRuntime } from "../lib/environment/runtime-status.ts";
import { syncFeishuSyncSleepBlocker } from "../lib/feishu/sleep-blocker.ts";
import { installSecureStorage } from "../lib/models/safe-storage.ts";
import { saveStepsOfInterruptedRuns } from "../lib/orchestrator/run-stages/interrupted-run.ts";
import { getSettings, isAgentMarketPreviewEnabled } from "../lib/settings/settings-service.ts";
import { ensureSkillLibraryForActiveScope } from "../lib/skills/library-setup.ts";
import { tidySkillsInWorkspaces, upgradeDefaultSkillsInWorkspaces } from "../lib/skills/workspace-default-skills.ts";
import { seedDefaultPersonalAgents } from "../lib/specialists/default-specialists.ts";
import { getSdkConfigDir } from "../lib/storage/config-paths.ts";
import { seedDefaultSkills } from "../lib/storage/default-skills.ts";
import { prepareBundledWindowsRuntime } from "../lib/storage/windows-runtime-archive.ts";
import { installApplicationMenu } from "../lib/windows/application-menu.ts";
import { ensureDefaultWorkspace } from "../lib/workspace-setup/workspace-lifecycle.ts";
import { migrateWorkspaceInstructionFiles } from "../lib/workspaces/instruction-file.ts";
import { seedProjectFilesInWorkspaces } from "../lib/workspaces/project-file.ts";
import { openAccount } from "./account.ts";
import { globalShortcutStep } from "./at-hand.ts";
import { startAllBridges } from "./bots.ts";
import { watchChatTools } from "./chat-tools.ts";
import { connectServices } from "./connect-services.ts";
import { openHandedFile } from "./handed-file.ts";
import {
  removeDeadAttachments,
  startAutoArchive,
  startStorageCleanup,
  tellOfRebuiltWorkspaces,
} from "./housekeeping.ts";
import { openInvitation } from "./invitation-link.ts";
import { importOlderEdition } from "./older-edition.ts";
import type { StartContext, StartStep } from "./start-context.ts";
import { startUpdater } from "./updater.ts";

const isSignedIn = ({ account }: StartContext) => account.isSignedIn;
const say = (text: string) => (context: StartContext) => context.say(text);

export const START_STEPS: readonly StartStep[] = [
  { name: "completeEnvironment", run: completeEnvironment },
  { name: "installSecureStorage", run: ({ host }) => installSecureStorage(host.secrets) },
  { name: "initializePersonalDesktop", run: openAccount },
  {
    name: "useAccountAgentConfig",
    run: () => {
      process.env.CLAUDE_CONFIG_DIR = getSdkConfigDir();
    },
  },
  { name: "connectServices", channels: true, run: async (context) => context.provide(await connectServices(context)) },
  { name: "setVelmoraVersion", run: ({ host }) => setVelmoraVersion(host.app.version) },
  { name: "sayPreparingTools", run: say("正在准备工作所需的工具…") },
  { name: "prepareBundledWindowsRuntime", run: () => prepareBundledWindowsRuntime() },
  { name: "initializeRuntime", isolated: true, run: () => initializeRuntime() },
  // Again, because the variables of the person's shell have been imported since.
  { name: "removeProviderVariables", run: () => removeProviderVariables() },
  { name: "sayPreparingWorkspaces", run: say("正在整理工作空间…") },
  { name: "seedDefaultSkills", isolated: true, run: () => seedDefaultSkills() },
  { name: "importPersonalV1", isolated: true, when: isSignedIn, run: importOlderEdition },
  { name: "ensureDefaultWorkspace", when: isSignedIn, run: () => ensureDefaultWorkspace() },
  {
    name: "migrateWorkspaceInstructionFiles",
    isolated: true,
    when: isSignedIn,
    run: () => migrateWorkspaceInstructionFiles(),
  },
  { name: "tidySkillsInWorkspaces", isolated: true, run: () => tidySkillsInWorkspaces() },
  {
    name: "ensureSkillLibraryForActiveScope",
    isolated: true,
    when: isSignedIn,
    run: () => ensureSkillLibraryForActiveScope({ previewEnabled: isAgentMarketPreviewEnabled() }),
  },
  { name: "seedDefaultPersonalAgents", isolated: true, when: isSignedIn, run: seedDefaultPersonalAgents },
  { name: "upgradeDefaultSkillsInWorkspaces", isolated: true, run: () => upgradeDefaultSkillsInWorkspaces() },
  { name: "seedProjectFilesInWorkspaces", isolated: true, run: () => seedProjectFilesInWorkspaces() },
  { name: "installApplicationMenu", run: ({ host }) => installApplicationMenu(host) },
  { name: "registerIpcHandlers", channels: true, run: registerIpcHandlers },
  {
    name: "registerPersonalDesktopIpc",
    channels: true,
    run: registerPersonalDesktopIpc,
  },
  {
    name: "restoreRemoteControl",
    isolated: true,
    when: isSignedIn,
    run: ({ services }) =>
      void services.remote.restore().catch((error) => console.error("[手机直连] 恢复配对失败:", error)),
  },
  {
    name: "markRunningDelegationsAsInterrupted",
    isolated: true,
    run: ({ services }) => services.agents.sessions.markRunningDelegationsAsInterrupted(),
  },
  {
    name: "saveStepsOfInterruptedRuns",
    isolated: true,
    run: ({ services }) => saveStepsOfInterruptedRuns(services.agents.sessions),
  },
  // Comes before pages get answers, so that it doesn't remove temporary files that they are using.
  { name: "startStorageCleanup", isolated: true, run: startStorageCleanup },
  { name: "sayReady", run: say("准备就绪，正在打开工作台…") },
  // The window has been open since the beginning. From now on, its page gets answers.
  { name: "showWindow", run: ({ mainWindow }) => mainWindow.showAndFocus() },
  { name: "openInvitation", isolated: true, run: (context) => openInvitation(context.host.app.argv, context) },
  {
    name: "openHandedFile",
    isolated: true,
    run: (context) => openHandedFile(context.host.app.argv, process.cwd(), context),
  },
  { name: "createTray", run: ({ tray, services, mainWindow }) => tray.open(services.agents, mainWindow) },
  {
    name: "startWorkspaceWatcher",
    isolated: true,
    run: ({ services: { agents, watcher } }) => watcher.start(listAttachedFolders(agents.sessions)),
  },
  { name: "startChatToolsWatcher", isolated: true, run: watchChatTools },
  globalShortcutStep("quick-task"),
  globalShortcutStep("show-main-window"),
  globalShortcutStep("voice-dictation"),
  {
    name: "syncFeishuSyncSleepBlocker",
    isolated: true,
    run: ({ host }) => syncFeishuSyncSleepBlocker(host.power, getSettings()),
  },
  { name: "startAllBridges", isolated: true, when: isSignedIn, run: startAllBridges },
  {
    name: "startBridgeSelfHealing",
    isolated: true,
    when: isSignedIn,
    run: ({ host, services }) => services.bots.registry.startBridgeSelfHealing(host.power),
  },
  {
    name: "startScheduler",
    isolated: true,
    when: isSignedIn,
    run: ({ services }) => services.automations.scheduler.startScheduler(),
  },
  {
    name: "handBackFinishedWorkflows",
    isolated: true,
    when: isSignedIn,
    run: ({ services }) =>
      void services.workflows
        .handBackFinished()
        .catch((error) => console.error("[Workflow] 交回中断前的结果失败:", error)),
  },
  { name: "initAutoUpdater", isolated: true, channels: true, when: ({ host }) => host.app.packaged, run: startUpdater },
  { name: "tellOfRebuiltWorkspaces", isolated: true, run: tellOfRebuiltWorkspaces },
  { name: "startAutoArchive", isolated: true, run: startAutoArchive },
  { name: "removeDeadAttachments", isolated: true, run: removeDeadAttachments },
];
