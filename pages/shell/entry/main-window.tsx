// The main window after signing in: first the components that load and update the shared state, then the visible ones.

import { ChatToolInitializer, GlobalChatListeners } from "../../chat/global-chat-listeners.tsx";
import { VoiceDictationApp } from "../../dictation/voice-dictation-app.tsx";
import { DingTalkInitializer, FeishuInitializer } from "../../settings/connections/bot-initializers.tsx";
import { GuidedCompanionLoader } from "../../support/guide/guided-companion-loader.tsx";
import { TabErrorBoundary } from "../../ui/tab-error-boundary.tsx";
import { TooltipProvider } from "../../ui/tooltip.tsx";
import { AppToaster } from "../../window/app-toaster.tsx";
import { PreferencesInitializer } from "../../window/preferences-initializer.tsx";
import { ThemeInitializer } from "../../window/theme-initializer.tsx";
import { ApplicationCommands } from "../commands/application-commands.tsx";
import { SessionSwitcher } from "../commands/session-switcher.tsx";
import { ShellFrame } from "../frame/shell-frame.tsx";
import { GlobalAgentListeners } from "../listeners/global-agent-listeners.tsx";
import { AgentSettingsInitializer } from "../start/agent-settings-initializer.tsx";
import { DockBadgeInitializer } from "../start/dock-badge-initializer.tsx";
import { FollowCore } from "../start/follow-core.ts";
import { ScratchPadInitializer } from "../start/scratch-pad-initializer.tsx";
import { UpdaterStatusSync } from "../start/updater-status-sync.tsx";
import { TabStatePersistence } from "../tabs/tab-state-persistence.tsx";
import { DataScopeBoundary } from "./data-scope-boundary.tsx";

/**
 * Keeps notices above the buttons at the bottom of a view, because a notice often refers to them. The view defines the
 * anchor.
 */
const ABOVE_CONTROLS = "max(anchor(--above-controls bottom, 46px) + 12px, var(--corner-height) + 6px)";
const BESIDE_PANELS = "max(var(--browser-toast-right, 58px), var(--beside-guide, 0px))";

export default function MainWindow() {
  return (
    <DataScopeBoundary>
      <FollowCore />
      <ThemeInitializer />
      <AgentSettingsInitializer />
      <PreferencesInitializer />
      <UpdaterStatusSync />
      <DockBadgeInitializer />
      <GlobalChatListeners />
      <GlobalAgentListeners />
      <ChatToolInitializer />
      <FeishuInitializer />
      <DingTalkInitializer />
      <TabStatePersistence />
      <ScratchPadInitializer />
      <ApplicationCommands />
      <VoiceDictationApp embedded />
      <SessionSwitcher />
      <TooltipProvider delayDuration={400}>
        <TabErrorBoundary>
          <ShellFrame />
        </TabErrorBoundary>
        <GuidedCompanionLoader />
      </TooltipProvider>
      <AppToaster position="bottom-right" offset={{ right: BESIDE_PANELS, bottom: ABOVE_CONTROLS }} />
    </DataScopeBoundary>
  );
}
