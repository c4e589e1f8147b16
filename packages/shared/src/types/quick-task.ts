/** A file on disk has its path, any other its content; one may have both. */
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

/** Whether the system accepted each shortcut; one that nothing serves is missing. */
export type GlobalShortcutStatus = Partial<Record<GlobalShortcutId, boolean>>;
