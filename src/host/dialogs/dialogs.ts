// Chooses the way in which a dialog is shown: the system's own where there is one, else one drawn over a page of ours.

import type { Dialogs, HostWindow } from "../host.ts";
import type { DialogAnswer, DialogView } from "./dialog-view.ts";
import { chooseInPage, type ShowView, saveInPage } from "./own-dialogs.ts";
import type { SystemDialogs } from "./system-dialogs.ts";

export interface DialogWays {
  /** Null without a screen, and in tests, which answer dialogs in the page. */
  system: SystemDialogs | null;
  /** Runs an expression in the window's page, else in another one; null while no page is open. */
  runInPage(expression: string, window?: HostWindow): Promise<unknown> | null;
}

export function createDialogs({ system, runInPage }: DialogWays): Dialogs {
  const showIn =
    (window?: HostWindow): ShowView =>
    async (view: DialogView) => {
      const { showDialog } = await import(new URL("dialog.page.ts", import.meta.url).href);
      const answer = runInPage(`(${showDialog})(${JSON.stringify(view)})`, window);
      if (!answer) throw new Error("没有打开的窗口可以显示对话框。");
      return (await answer) as DialogAnswer;
    };

  /** A missing program is no reason to give up: our own dialog follows. */
  async function first<T>(native: ((dialogs: SystemDialogs) => Promise<T>) | null, own: () => Promise<T>): Promise<T> {
    if (!system || !native) return own();
    try {
      return await native(system);
    } catch (error) {
      console.warn("[host] the system shows no dialog:", (error as Error).message);
      return own();
    }
  }

  return {
    open: (options, parent) =>
      first(
        (dialogs) => dialogs.open(options),
        () => chooseInPage(showIn(parent), options),
      ),
    save: (options, parent) =>
      first(
        (dialogs) => dialogs.save(options),
        () => saveInPage(showIn(parent), options),
      ),
    async message({ title = "", message, detail = "", buttons = ["确定"], cancelId = 0 }, parent) {
      const answer = await showIn(parent)({ kind: "question", title, message, detail, buttons });
      return answer && "button" in answer ? answer.button : cancelId;
    },
    async errorBox(title, message) {
      console.error(`${title}\n${message}`);
      await system?.errorBox(title, message).catch(() => {});
    },
  };
}
