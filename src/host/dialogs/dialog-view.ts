// The content of the program's own dialogs, and the person's answer.

export type DialogView =
  | { kind: "question"; title: string; message: string; detail: string; buttons: string[] }
  | {
      kind: "browse";
      title: string;
      folder: string;
      entries: { name: string; folder: boolean }[];
      choose: "files" | "folders" | "save";
      /** The suggested name for a new file. */
      name: string;
    };

/** Null when the dialog was cancelled. */
export type DialogAnswer =
  | { button: number }
  | { enter: string }
  /** `typed` is a path that was entered but not opened. The selection in the list doesn't count then. */
  | { choose: string[]; typed?: string }
  | null;
