// Inserts a text into another application through the clipboard, and restores the clipboard afterwards.
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import type { ClipboardContent, Host } from "../../../host/host.ts";

/** How long the other application needs to notice the new content. */
const SETTLE_MS = 80;
const RESTORE_MS = 10_000;

/** Undefined if the clipboard could not be read. It isn't restored then. */
type Snapshot = ClipboardContent | null | undefined;

/** Returns `pasteTextAtCurrentCursor`. If that returns false, the text is still on the clipboard. */
export function createTextInsertion({ clipboard, paste }: Pick<Host, "clipboard" | "paste">) {
  let waiting: { text: string; snapshot: Snapshot; timer: NodeJS.Timeout } | null = null;

  async function takeSnapshot(): Promise<Snapshot> {
    const earlier = waiting;
    waiting = null;
    clearTimeout(earlier?.timer);
    const now = await clipboard.snapshot().catch((error) => {
      console.warn("[语音输入] 读取剪贴板失败:", errorMessage(error));
      return undefined;
    });
    // If the clipboard still holds our earlier text, what the person had copied before that is restored.
    return earlier && holds(now, earlier.text) ? earlier.snapshot : now;
  }

  async function restore(text: string, snapshot: Snapshot): Promise<void> {
    waiting = null;
    try {
      if (snapshot !== undefined && holds(await clipboard.snapshot(), text)) await clipboard.restore(snapshot);
    } catch (error) {
      console.warn("[语音输入] 恢复剪贴板失败:", errorMessage(error));
    }
  }

  return async function pasteTextAtCurrentCursor(text: string): Promise<boolean> {
    const snapshot = paste.available() ? await takeSnapshot() : undefined;
    await clipboard.writeText(text);
    await new Promise((resolve) => setTimeout(resolve, SETTLE_MS));
    try {
      await paste.press();
    } catch (error) {
      console.warn("[语音输入] 自动粘贴失败，已保留文本到剪贴板:", errorMessage(error));
      return false;
    }
    waiting = { text, snapshot, timer: setTimeout(restore, RESTORE_MS, text, snapshot).unref() };
    return true;
  };
}

function holds(content: Snapshot, text: string): boolean {
  return content?.form === "text" && content.text === text;
}
