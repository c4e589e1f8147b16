// The messages between the host, the picture in a window's page, and the host's script in a site. They only contain
// data of a few fixed kinds, never commands of the protocol.

export const PICTURE_CHANNEL = "host:picture";

export interface ListOption {
  label: string;
  group: string;
  disabled: boolean;
}

/** A select list, since the browser's own isn't part of the picture. `x` and `y` are relative to the pointer. */
export interface SelectList {
  kind: "list";
  options: ListOption[];
  selected: number;
  x: number;
  y: number;
  width: number;
}

export type ToPicture =
  | { kind: "show"; bounds: { x: number; y: number; width: number; height: number }; isNew: boolean }
  | { kind: "hide" }
  | { kind: "frame"; jpeg: Uint8Array; scale: number }
  | { kind: "cursor"; cursor: string }
  | SelectList
  | { kind: "question"; type: "alert" | "confirm" | "prompt"; site: string; message: string; text: string }
  | { kind: "answered" };

/** `modifiers` has the protocol's values: Alt 1, Control 2, Meta 4, Shift 8. */
export type PersonInput =
  | {
      kind: "pointer";
      action: "down" | "up" | "move";
      x: number;
      y: number;
      button: number;
      buttons: number;
      clicks: number;
      modifiers: number;
    }
  | { kind: "wheel"; x: number; y: number; deltaX: number; deltaY: number; modifiers: number }
  | { kind: "key"; isDown: boolean; key: string; code: string; keyCode: number; text: string; modifiers: number }
  | { kind: "text"; text: string }
  | { kind: "composition"; text: string }
  | { kind: "choice"; index: number }
  | { kind: "answer"; accept: boolean; text: string };

export type FromPicture =
  | PersonInput
  /** The window has loaded a new document, which shows no picture yet. */
  | { kind: "fresh" }
  | { kind: "scale"; scale: number }
  /** The size of the frame in pixels. 0 if it could not be read. */
  | { kind: "drawn"; width: number; height: number };

export type SiteReport =
  | { kind: "title"; title: string }
  | { kind: "cursor"; cursor: string }
  /** This document gets the keyboard input. */
  | { kind: "focus" }
  | SelectList;

export type SiteCommand = { kind: "selection" } | { kind: "choose"; index: number };
