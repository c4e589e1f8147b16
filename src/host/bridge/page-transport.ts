/** The page's side of the connection, which is passed to the script in `WindowOptions.bridgeScript`. */
export interface PageTransport {
  /**
   * Resolves or rejects when the core's handler does, however long that takes. A page that is being closed would not
   * live to see it. So if its root element has the attribute "data-unsaved", each call blocks the page until it is
   * answered, and what follows from the answer still happens.
   */
  invoke(channel: string, args: unknown[]): Promise<unknown>;
  send(channel: string, args: unknown[]): void;
  on(channel: string, listener: (...args: unknown[]) => void): () => void;
  /**
   * Blocks the page until the handler has answered. For values that must be saved before a page is closed. Returns
   * undefined if the handler has failed. In a page that was opened by hand, the value is only sent, and the result is
   * always undefined.
   */
  sendSync(channel: string, value?: unknown): unknown;
  /** The real path of a dropped or chosen file. Empty if the page has created the file, or if the path isn't known. */
  pathForFile(file: unknown): string;
  /** True if the host controls the browser, and false if the page was opened by hand. */
  readonly driven: boolean;
}
