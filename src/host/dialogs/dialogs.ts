// Shows a dialog of the system if there is one, and otherwise the program's own above a page.
import { stat } from "node:fs/promises";
import { dirname } from "node:path";
import type { BrowserAccess } from "../browser/access.ts";
import type { Dialogs, HostWindow, OpenDialogOptions } from "../host.ts";
import type { DialogAnswer } from "./dialog-view.ts";
import { showErrorWindow } from "./error-window.ts";
import { chooseInPage, type ShowView, saveInPage } from "./own-dialogs.ts";
import type { SystemDialogs } from "./system-dialogs.ts";

/** `system` is null if there is no screen, or if a test answers the dialogs in the page. */
export function createDialogs(browser: Pick<BrowserAccess, "page">, system: SystemDialogs | null): Dialogs {
  const showIn = (window?: HostWindow): ShowView => {
    return async (view) => {
      const { showDialog } = await import(new URL("dialog.page.ts", import.meta.url).href);
      const page = browser.page(window) ?? browser.page();
      if (!page) throw new Error("没有打开的窗口可以显示对话框。");
      // If the page closes, its dialog counts as cancelled.
      return page.run(`(${showDialog})(${JSON.stringify(view)})`).catch(() => null) as Promise<DialogAnswer>;
    };
  };

  /** If the system has no such dialog, or its program is missing, the program's own is used. */
  async function firstOf<T>(native: (() => Promise<T>) | undefined, own: () => Promise<T>): Promise<T> {
    if (!native) return own();
    try {
      return await native();
    } catch (error) {
      console.warn("[host] the system shows no dialog:", (error as Error).message);
      return own();
    }
  }

  const { open, save } = system ?? {};
  /** What was chosen last. Whoever has opened a project's folder looks for its files there. */
  let lastChosen: string | undefined;
  const beginAt = async ({ folders, defaultPath }: OpenDialogOptions): Promise<string | undefined> => {
    if (defaultPath || !lastChosen) return defaultPath;
    const folder = folders || !(await isFolder(lastChosen)) ? dirname(lastChosen) : lastChosen;
    return (await isFolder(folder)) ? folder : undefined;
  };
  return {
    async open(asked, parent) {
      const options = { ...asked, defaultPath: await beginAt(asked) };
      const chosen = await firstOf(open && (() => open(options)), () => chooseInPage(showIn(parent), options));
      lastChosen = chosen[0] ?? lastChosen;
      return chosen;
    },
    save: (options, parent) => firstOf(save && (() => save(options)), () => saveInPage(showIn(parent), options)),
    async message({ title = "", message, detail = "", buttons = ["确定"], cancelId = 0 }, parent) {
      const answer = await showIn(parent)({ kind: "question", title, message, detail, buttons });
      return answer && "button" in answer ? answer.button : cancelId;
    },
    async errorBox(title, message) {
      console.error(`${title}\n${message}`);
      if (!system) return;
      await firstOf(
        () => system.errorBox(title, message),
        () => showErrorWindow(title, message),
      );
    },
  };
}

/** False as well if its disk is gone. */
const isFolder = (path: string) =>
  stat(path).then(
    (info) => info.isDirectory(),
    () => false,
  );
