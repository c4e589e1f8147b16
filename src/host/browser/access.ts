// What the host's desktop services need of the browser that shows the windows. Permissions of the application's pages
// (notifications, clipboard, microphone, displays, idle state) are granted when the browser starts.
import type { HostWindow } from "../host.ts";

export interface BrowserAccess {
  /** The given window's page, else any live application page. Null while there is none. */
  page(window?: HostWindow): PageAccess | null;
  /** Also a panel's page, for callers that show nothing in the page. */
  panelPage?(): PageAccess | null;
  /** Opens an address in the person's own browser, when that one shows the program; false when it does not. */
  openBeside(url: string): boolean;
  /** Lets every page save, then closes them one by one. No "close" listener is asked. */
  closePages(): Promise<void>;
  /** Ends the browser and waits for its process. */
  end(): Promise<void>;
}

export interface PageAccess {
  /** The value of an expression, awaited. In a driven page it runs as if the person had just clicked there. */
  run(expression: string): Promise<unknown>;
  /** A command of the DevTools protocol to this page, such as "DOM.getFileInfo"; absent where the host drives none. */
  command?(method: string, params?: object): Promise<Record<string, unknown>>;
}
