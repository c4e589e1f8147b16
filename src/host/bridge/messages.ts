// The messages between pages and core over a socket. The first one of each socket is the page's secret as plain text.

export type FromPage =
  | [kind: "call", id: number, channel: string, args: unknown[]]
  | [kind: "send", channel: string, args: unknown[]]
  /** A call for which a page that is being closed can't wait. */
  | [kind: "save", channel: string, value: unknown]
  | [kind: "state", state: PageState]
  /** The page has tried to open an address outside of the application. */
  | [kind: "leave", url: string]
  /** The result of a script that the core has sent. */
  | [kind: "ran", id: number, value: unknown]
  | [kind: "broke", id: number, reason: string];

/** The messages for whose answer a page can also stand still. */
export type BlockingMessage = Extract<FromPage, [kind: "call" | "save", ...rest: unknown[]]>;

export type PageState = "loaded" | "focus" | "blur" | "resized" | "shown" | "hidden";

export type ToPage =
  | [kind: "event", channel: string, args: unknown[]]
  /** The beginning of a long list. The reply is its last part. */
  | [kind: "part", id: number, items: unknown[]]
  | [kind: "reply", id: number, value: unknown]
  | [kind: "failure", id: number, message: string]
  /** Only for pages that were opened by hand: opens an address in a new tab, or instead of the page. */
  | [kind: "open" | "go", url: string]
  /** For the same pages: runs an expression and returns its value. */
  | [kind: "run", id: number, expression: string];

/**
 * The codes with which a page's socket is closed. After the second one, the page shows the reason and doesn't connect
 * again.
 */
export const SOCKET_REFUSED = 4403;
export const SOCKET_OVER = 4410;

export const HOST_PATH = "/.host";
export const SECRET_HEADER = "x-page-secret";
/** The name under which a page that was opened by hand stores its key, and the header in which it sends it. */
export const PAGE_KEY = "velmora-page-key";
