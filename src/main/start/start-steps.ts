// The start-up, from top to bottom. Whoever adds a service adds its row where its neighbours say, and changes nothing else.
import { join } from "node:path";
import { hasPersonalAccount, initializePersonalDesktop } from "../../personal/desktop-account.ts";
import { registerIpcHandlers } from "../ipc/index.ts";
import { registerPersonalDesktopIpc } from "../ipc/personal.ts";
import * as channelCredentials from "../lib/models/channel-credentials.ts";
import * as channelManager from "../lib/models/channel-manager.ts";
import { installSecureStorage } from "../lib/models/safe-storage.ts";
import { isAgentMarketPreviewEnabled } from "../lib/settings/settings-service.ts";
import { ensureSkillLibraryForActiveScope } from "../lib/skills/library-setup.ts";
import { upgradeDefaultSkillsInWorkspaces } from "../lib/skills/workspace-default-skills.ts";
import { getSdkConfigDir } from "../lib/storage/config-paths.ts";
import { seedDefaultSkills } from "../lib/storage/default-skills.ts";
import { prepareBundledWindowsRuntime } from "../lib/storage/windows-runtime-archive.ts";
import { seedProjectFilesInWorkspaces } from "../lib/workspaces/project-file.ts";
import { ensureDefaultWorkspace } from "../lib/workspaces/workspace-lifecycle.ts";
import type { StartContext, StartStep } from "./start-context.ts";

const say =
  (text: string) =>
  ({ startupWindow }: StartContext) =>
    startupWindow.say(text);

export const START_STEPS: readonly StartStep[] = [
  { name: "showPersonalStartupWindow", isolated: true, run: ({ startupWindow }) => startupWindow.show() },
  { name: "installSecureStorage", run: ({ host }) => installSecureStorage(host.secrets) },
  { name: "initializePersonalDesktop", run: openAccount },
  {
    name: "useAccountAgentConfig",
    run: () => {
      process.env.CLAUDE_CONFIG_DIR = getSdkConfigDir();
    },
  },
  { name: "sayPreparingTools", run: say("正在准备工作所需的工具…") },
  { name: "prepareBundledWindowsRuntime", run: () => prepareBundledWindowsRuntime() },
  { name: "sayPreparingWorkspaces", run: say("正在整理工作空间…") },
  { name: "seedDefaultSkills", isolated: true, run: () => seedDefaultSkills() },
  { name: "ensureDefaultWorkspace", when: hasPersonalAccount, run: () => ensureDefaultWorkspace() },
  {
    name: "ensureSkillLibraryForActiveScope",
    isolated: true,
    when: hasPersonalAccount,
    run: () => ensureSkillLibraryForActiveScope({ previewEnabled: isAgentMarketPreviewEnabled() }),
  },
  { name: "upgradeDefaultSkillsInWorkspaces", isolated: true, run: () => upgradeDefaultSkillsInWorkspaces() },
  { name: "seedProjectFilesInWorkspaces", isolated: true, run: () => seedProjectFilesInWorkspaces() },
  { name: "registerIpcHandlers", channels: true, run: registerIpcHandlers },
  {
    name: "registerPersonalDesktopIpc",
    channels: true,
    run: ({ host: { app, channel }, getMainWindow }) => registerPersonalDesktopIpc({ app, channel, getMainWindow }),
  },
  { name: "sayReady", run: say("准备就绪，正在打开工作台…") },
  { name: "createWindow", run: ({ mainWindow }) => mainWindow.showAndFocus() },
];

function openAccount({ host, dataRoot, startupWindow }: StartContext): Promise<void> {
  return initializePersonalDesktop(dataRoot, {
    packaged: host.app.packaged,
    secrets: host.secrets,
    configFolder: join(import.meta.dirname, ".."),
    channels: { ...channelManager, ...channelCredentials },
    updatePersonalStartupStatus: startupWindow.say,
    seedDefaultSkills,
  });
}
