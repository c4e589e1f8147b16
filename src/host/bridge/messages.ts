// What pages and core say to each other over a page's socket. A socket's first message is the page's secret, as plain text.

export type FromPage =
  | [kind: "call", id: number, channel: string, args: unknown[]]
  | [kind: "send", channel: string, args: unknown[]]
  /** A blocking call of a page that cannot wait for an answer. */
  | [kind: "save", channel: string, value: unknown]
  | [kind: "state", state: PageState]
  /** The page wanted to open an address outside the application. */
  | [kind: "leave", url: string]
  /** The result of a script that the core has sent. */
  | [kind: "ran", id: number, value: unknown]
  | [kind: "broke", id: number, reason: string];

export type PageState = "loaded" | "focus" | "blur" | "resized" | "shown" | "hidden";

export type ToPage =
  | [kind: "event", channel: string, args: unknown[]]
  | [kind: "reply", id: number, value: unknown]
  | [kind: "failure", id: number, message: string]
  /** For pages of a browser that the host does not drive: open an address beside this page, or in its place. */
  | [kind: "open" | "go", url: string]
  /** For the same pages: the text of an expression, whose value comes back. */
  | [kind: "run", id: number, expression: string];

/** Close codes of a page's socket. After the second the page shows the reason and does not come back. */
export const SOCKET_REFUSED = 4403;
export const SOCKET_OVER = 4410;

export const HOST_PATH = "/.host";
export const SECRET_HEADER = "x-page-secret";
