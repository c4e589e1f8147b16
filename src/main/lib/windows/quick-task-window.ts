// The small panel for a quick task from any application, which is sent to the main window. The page hides the panel
// when it loses the focus, since only the page knows whether its own file dialog is open.
import type { QuickTask } from "@velmora/shared/types/quick-task.ts";
import { keepPanel, type PanelHost } from "./kept-panel.ts";
import type { MainWindow } from "./main-window.ts";

export interface QuickTaskWindow {
  toggleQuickTaskWindow(): Promise<void>;
  hideQuickTaskWindow(): void;
  refocus(): Promise<void>;
  submit(task: QuickTask): Promise<void>;
  destroyQuickTaskWindow(): void;
}

export interface QuickTaskOptions {
  host: PanelHost;
  mainWindow: Pick<MainWindow, "showAndFocus" | "send">;
  isSignedIn(): boolean;
}

export function createQuickTaskWindow({ host, mainWindow, isSignedIn }: QuickTaskOptions): QuickTaskWindow {
  const panel = keepPanel(host, {
    kind: "input",
    window: "quick-task",
    width: 680,
    height: 320,
    top: (area) => area.y + area.height / 4,
  });

  return {
    async toggleQuickTaskWindow() {
      // Shows the main window instead: signing in restarts the program, and the typed text would be lost.
      if (!isSignedIn()) return void (await mainWindow.showAndFocus());
      if (panel.isShown()) return panel.hide();
      (await panel.show())?.page?.send("quick-task:focus");
    },
    hideQuickTaskWindow() {
      // Ignored while the panel is still being created, since it may lose the focus then.
      if (panel.get()?.isVisible()) panel.hide();
    },
    async refocus() {
      if (panel.isShown()) await panel.show();
    },
    async submit({ mode, text, files }) {
      panel.hide();
      await mainWindow.send("quick-task:open-session", { mode, text, files });
    },
    destroyQuickTaskWindow: panel.destroy,
  };
}
