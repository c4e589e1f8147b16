// The requests of the account pages. Only the main window's page may send them.
import type { Off } from "../../host/host.ts";
import { PERSONAL_CHANNEL } from "../../personal/contracts.ts";
import { createPersonalRequests } from "../../personal/personal-requests.ts";
import { withPendingMigrationFile } from "../lib/migration/migration-open-queue.ts";
import { type IpcContext, isFromMainWindow, registerHandlers } from "./handlers.ts";

/** Gives the answer enough time to reach the page. */
const RELAUNCH_DELAY_MS = 250;

/** Also registered if the account could not be opened, so that its pages can show the reason. */
export function registerPersonalDesktopIpc(context: IpcContext): Off {
  const { account, getMainWindow } = context;
  const { app, channel, dialogs } = context.host;
  const answer = createPersonalRequests({
    account,
    revokeRemoteControl: () => context.services.remote.revoke(),
    showSaveDialog: (options) => dialogs.save(options, getMainWindow() ?? undefined),
    notifyCompanion() {
      const window = getMainWindow();
      if (window?.alive() && window.page.alive()) window.page.send("companion:changed");
    },
    relaunch() {
      setTimeout(() => {
        app.relaunch(withPendingMigrationFile(app.argv));
        app.quit();
      }, RELAUNCH_DELAY_MS);
    },
  });
  return registerHandlers(channel, {
    [PERSONAL_CHANNEL]: async (from, request) => {
      if (!isFromMainWindow(from, getMainWindow)) return { ok: false, error: "请求来源无效" };
      return answer(request);
    },
  });
}
