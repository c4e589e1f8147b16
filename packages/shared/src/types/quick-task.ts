/** A file for a quick task. If it is on this computer, it has a path, and otherwise its content. It may have both. */
export interface QuickTaskFile {
  filename: string;
  sourcePath?: string;
  base64?: string;
}

/** What was typed into the quick-task window. It becomes a new session in the main window. */
export interface QuickTask {
  mode: "agent" | "chat";
  text: string;
  files?: QuickTaskFile[];
}

export type GlobalShortcutId = "quick-task" | "show-main-window" | "voice-dictation";

/** Whether the system has accepted each shortcut. Those without a function are missing. */
export type GlobalShortcutStatus = Partial<Record<GlobalShortcutId, boolean>>;
