// The small panel that takes a task from anywhere, and hands it to the main window. Its page hides it when it loses the focus,
// since only the page knows of its own file dialog.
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
      // Signing in restarts the program, which would lose what was typed.
      if (!isSignedIn()) return void (await mainWindow.showAndFocus());
      if (panel.isShown()) return panel.hide();
      (await panel.show())?.page?.send("quick-task:focus");
    },
    hideQuickTaskWindow() {
      // A page that is still being made may lose the focus too.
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
