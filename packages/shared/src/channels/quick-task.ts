// The small window for a quick task, and the system-wide shortcuts.
import type { GlobalShortcutStatus, QuickTask } from "../types/quick-task.ts";
import type { Nothing } from "./nothing.ts";

export const QUICK_TASK_IPC_CHANNELS = {
  SUBMIT: "quick-task:submit",
  HIDE: "quick-task:hide",
  REFOCUS: "quick-task:refocus",
  REREGISTER_GLOBAL_SHORTCUTS: "quick-task:reregister-global-shortcuts",
  GET_GLOBAL_SHORTCUT_REGISTRATION_STATUS: "quick-task:get-global-shortcut-registration-status",
  FOCUS: "quick-task:focus",
} as const;

export interface QuickTaskRequests {
  "quick-task:submit": { args: [input: QuickTask]; reply: Nothing };
  "quick-task:hide": { args: []; reply: Nothing };
  /** After the panel's file dialog: a window manager gives the focus back to ordinary windows only. */
  "quick-task:refocus": { args: []; reply: Nothing };
  "quick-task:reregister-global-shortcuts": { args: []; reply: GlobalShortcutStatus };
  "quick-task:get-global-shortcut-registration-status": { args: []; reply: GlobalShortcutStatus };
}

export interface QuickTaskEvents {
  /** To the quick-task window, each time it is shown. */
  "quick-task:focus": [];
  /** To the main window. */
  "quick-task:open-session": [task: QuickTask];
}
