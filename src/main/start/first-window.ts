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
      const script = `document.getElementById("startup-detail")?.replaceChildren(${JSON.stringify(text)})`;
      // Only a hint: nothing waits for it.
      first.mainWindow
        .get()
        ?.page.run(script)
        .catch(() => {});
    },
  };
  first.mainWindow
    .openEarly()
    .then((window) =>
      window.on("ready", () => {
        seen = true;
        onSeen();
      }),
    )
    .catch((error) => console.error("[启动] 窗口未能提前打开:", error));
  return first;
}
