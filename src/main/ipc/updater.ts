// Requests about new versions of the program.
import type { UpdaterRequests } from "@velmora/shared/channels/updater.ts";
import type { Handlers, IpcContext } from "./handlers.ts";

export function updaterHandlers(context: IpcContext): Handlers<keyof UpdaterRequests> {
  const { updater } = context;

  function isAnyAgentWorking(): boolean {
    try {
      return context.services.agents.agent.hasActiveAgentSessions();
    } catch {
      // The start has failed, so there are no runs. The update must be possible, since it may solve the problem.
      return false;
    }
  }

  return {
    "updater:check": () => updater.check(),
    "updater:get-status": () => updater.status,
    "updater:quit-and-install"() {
      if (isAnyAgentWorking()) throw new Error("还有工作正在运行，请等工作结束后再更新。");
      updater.quitAndInstall();
    },
  };
}
