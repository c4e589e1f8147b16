// What the host's services need from the browser with the program's windows. The permissions of the program's pages
// (notifications, clipboard, microphone, displays, idle state) are granted when the browser starts.
import type { HostWindow } from "../host.ts";

export interface BrowserAccess {
  /** The given window's page, or else any open page of the program. Null if there is none. */
  page(window?: HostWindow): PageAccess | null;
  /** May also be a panel's page, for callers that show nothing in it. */
  panelPage?(): PageAccess | null;
  /**
   * Opens an address in the browser that shows the program, if the person has opened it by hand. Returns false
   * otherwise.
   */
  openBeside(url: string): boolean;
  /** Lets every page save, then closes them one by one. No "close" listener is called. */
  closePages(): Promise<void>;
  /** Ends the browser and waits until its process has ended. */
  end(): Promise<void>;
}

export interface PageAccess {
  /**
   * Runs an expression and returns its value. If it is a promise, that is awaited. If the host controls the browser,
   * the expression runs as if the person had just clicked in the page.
   */
  run(expression: string): Promise<unknown>;
  /**
   * Sends a command of the DevTools protocol, such as "DOM.getFileInfo", to this page. Absent if the host doesn't
   * control the browser.
   */
  command?(method: string, params?: object): Promise<Record<string, unknown>>;
}
