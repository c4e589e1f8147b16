// An icon that is shown by another process, as on Windows and macOS. That process requests the menu each time it is
// opened.
import type { TrayEntry, TrayOptions } from "../host.ts";
import type { Helper, HelperListeners } from "../system/mac-script.ts";

/** Without a label, the line is a separator. */
export interface MenuLine {
  /** Begins with 1. */
  id: number;
  label?: string;
  disabled: boolean;
  entries?: MenuLine[];
}

export type ToTray = { show: { title: string; icon: string } } | { menu: MenuLine[] } | { close: true };
export type FromTray = { ready: true } | { opening: true } | { chosen: number };

const READY_LIMIT_MS = 10_000;
/** How long to wait until the icon is removed. An open menu may prevent that. */
const CLOSE_LIMIT_MS = 1000;

export function openHelperTray(
  start: (listeners: HelperListeners<FromTray>) => Helper<ToTray>,
  { title, icon, menu, onLost }: TrayOptions,
): Promise<{ close(): void }> {
  return new Promise((resolve, reject) => {
    let isShown = false;
    /** The entries of the last menu, in the order of their ids. */
    let entries: TrayEntry[] = [];

    const toLine = (entry: TrayEntry): MenuLine => ({
      id: entries.push(entry),
      label: entry.label?.replace(/[\p{Cc}\u2028\u2029]+/gu, " "),
      disabled: entry.disabled ?? false,
      entries: entry.entries?.map(toLine),
    });

    function close(): void {
      isShown = false;
      helper.post({ close: true });
      setTimeout(helper.end, CLOSE_LIMIT_MS).unref();
    }

    function onMessage(message: FromTray): void {
      if ("ready" in message) {
        isShown = true;
        clearTimeout(limit);
        resolve({ close });
      } else if ("opening" in message) {
        entries = [];
        helper.post({ menu: menu().map(toLine) });
      } else {
        entries[message.chosen - 1]?.onClick?.();
      }
    }

    const helper = start({
      onMessage(message) {
        try {
          onMessage(message);
        } catch (error) {
          console.error("[host] the tray's menu has failed:", error);
        }
      },
      onEnd() {
        clearTimeout(limit);
        reject(new Error("the tray's process has ended"));
        if (isShown) onLost?.();
      },
    });
    const limit = setTimeout(helper.end, READY_LIMIT_MS).unref();
    helper.post({ show: { title, icon } });
  });
}
