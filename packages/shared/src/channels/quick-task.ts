// The small window for a quick task, and the system-wide shortcuts.
import type { GlobalShortcutStatus, QuickTask } from "../types/quick-task.ts";
import type { Nothing } from "./nothing.ts";
import { type ByChannel, request } from "./request.ts";

export const QUICK_TASK_REQUESTS = {
  /** Hides the quick-task window and opens the task in the main window. */
  submitQuickTask: request("quick-task:submit").as<(input: QuickTask) => Nothing>(1),
  hideQuickTask: request("quick-task:hide").as<() => Nothing>(0),
  /**
   * Focuses the quick-task window after its file dialog. Window managers only do this by themselves for ordinary
   * windows.
   */
  refocusQuickTask: request("quick-task:refocus").as<() => Nothing>(0),
  /** Called after the shortcuts were changed in the settings. */
  reregisterGlobalShortcuts: request("quick-task:reregister-global-shortcuts").as<() => GlobalShortcutStatus>(0),
  getGlobalShortcutRegistrationStatus: request("quick-task:get-global-shortcut-registration-status").as<
    () => GlobalShortcutStatus
  >(0),
};

export type QuickTaskRequests = ByChannel<typeof QUICK_TASK_REQUESTS>;

export interface QuickTaskEvents {
  /** Sent to the quick-task window each time it is shown. */
  "quick-task:focus": [];
  /** Sent to the main window. */
  "quick-task:open-session": [task: QuickTask];
}
