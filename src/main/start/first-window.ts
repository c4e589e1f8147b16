// The main window opens before the services load: the browser's start takes longest, and the page can load meanwhile.
import type { Host } from "../../host/host.ts";
import { createMainWindow, type MainWindow } from "../lib/windows/main-window.ts";
import type { AppTray } from "../lib/windows/tray.ts";
import { createQuitting, type Quitting } from "./quit.ts";

export interface FirstWindow {
  mainWindow: MainWindow;
  quitting: Quitting;
  /** Comes with the services. */
  tray?: AppTray;
  /** Tells the person which stage of the start is running, while the page shows nothing else. Returns at once. */
  say(text: string): void;
}

export interface FirstSight {
  onSeen(): void;
  /** No window can be opened, and none has been seen before. */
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
    // Only a hint: nothing waits for it.
    if (stage)
      first.mainWindow
        .get()
        ?.page.run(script)
        .catch(() => {});
  }
  first.mainWindow
    .openEarly()
    .then((window) => {
      // A stage may be told before there is a page to show it.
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
