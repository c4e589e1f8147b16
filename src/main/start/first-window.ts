// Opens the main window before the services are loaded: starting the browser takes longest, and the page can load in
// the meantime.
import type { Host } from "../../host/host.ts";
import { createMainWindow, type MainWindow } from "../lib/windows/main-window.ts";
import type { AppTray } from "../lib/windows/tray.ts";
import { createQuitting, type Quitting } from "./quit.ts";

export interface FirstWindow {
  mainWindow: MainWindow;
  quitting: Quitting;
  /** Set when the services are ready. */
  tray?: AppTray;
  /** Shows the present stage of the start until the page shows something else. Returns at once. */
  say(text: string): void;
}

export interface FirstSight {
  onSeen(): void;
  /** Called if no window can be opened at all. */
  onNothingShown(reason: string): void;
}

export function openFirstWindow(host: Host, { onSeen, onNothingShown }: FirstSight): FirstWindow {
  let seen = false;
  let stage = "";
  const quitting = createQuitting(host.app);
  const first: FirstWindow = {
    quitting,
    mainWindow: createMainWindow({
      host,
      isQuitting: quitting.isQuitting,
      hasTray: () => first.tray?.isOpen() ?? false,
      onNothingShown: (reason) => seen || onNothingShown(reason),
    }),
    say(text) {
      stage = text;
      showStage();
    },
  };
  function showStage(): void {
    const text = JSON.stringify(stage);
    const script = `document.documentElement.dataset.startupStage = ${text};
      document.getElementById("startup-detail")?.replaceChildren(${text})`;
    // Not awaited, since it is only a hint.
    if (stage)
      first.mainWindow
        .get()
        ?.page.run(script)
        .catch(() => {});
  }
  first.mainWindow
    .openEarly()
    .then((window) => {
      // If the page isn't there yet, the text is shown when it has loaded.
      const off = window.page.on("loaded", () => {
        off();
        showStage();
      });
      window.on("ready", () => {
        seen = true;
        onSeen();
      });
    })
    .catch((error) => console.error("[启动] 窗口未能提前打开:", error));
  return first;
}
