/** The page's side of the channel, handed to the script that `WindowOptions.bridgeScript` names. */
export interface PageTransport {
  /** Settles when the core's handler does, however long that takes. */
  invoke(channel: string, args: unknown[]): Promise<unknown>;
  send(channel: string, args: unknown[]): void;
  on(channel: string, listener: (...args: unknown[]) => void): () => void;
  /**
   * The handler's answer, while the page stands still. For values that must be saved before a page unloads. Absent when
   * the handler failed, and always in a page that the host does not drive: there the value is only sent.
   */
  sendSync(channel: string, value?: unknown): unknown;
  /** The real path of a dropped or chosen file; "" for one that was made in the page, or when it cannot be known. */
  pathForFile(file: unknown): string;
  /** True in a window of a browser that the host drives; false for a page that was opened by hand. */
  readonly driven: boolean;
}
