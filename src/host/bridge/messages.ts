// What pages and core say to each other over a page's socket. A socket's first message is the page's secret, as plain text.

export type FromPage =
  | [kind: "call", id: number, channel: string, args: unknown[]]
  | [kind: "send", channel: string, args: unknown[]]
  /** A blocking call of a page that cannot wait for an answer. */
  | [kind: "save", channel: string, value: unknown]
  | [kind: "state", state: PageState]
  /** The page wanted to open an address outside the application. */
  | [kind: "leave", url: string];

export type PageState = "loaded" | "focus" | "blur" | "resized" | "shown" | "hidden";

export type ToPage =
  | [kind: "event", channel: string, args: unknown[]]
  | [kind: "reply", id: number, value: unknown]
  | [kind: "failure", id: number, message: string]
  /** Opens an address beside the page; for pages of a browser that the host does not drive. */
  | [kind: "open", url: string];

/** Close codes of a page's socket. */
export const SOCKET_REFUSED = 4403;
export const SOCKET_REPLACED = 4409;

export const HOST_PATH = "/.host";
export const SECRET_HEADER = "x-page-secret";
