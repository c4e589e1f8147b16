// What a dialog of our own shows, and what the person did with it.

export type DialogView =
  | { kind: "question"; title: string; message: string; detail: string; buttons: string[] }
  | {
      kind: "browse";
      title: string;
      folder: string;
      entries: { name: string; folder: boolean }[];
      choose: "files" | "folders" | "save";
      /** Proposed name of a new file. */
      name: string;
    };

/** Null when the dialog was cancelled. */
export type DialogAnswer =
  | { button: number }
  | { enter: string }
  /** With the path that was typed and not opened yet; then nothing in the list is meant. */
  | { choose: string[]; typed?: string }
  | null;
