// Puts a text at the cursor of another application, by way of the clipboard, and gives the clipboard back afterwards.
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import type { ClipboardContent, Host } from "../../../host/host.ts";

/** Until the other application knows of the new content. */
const SETTLE_MS = 80;
const RESTORE_MS = 10_000;

/** Undefined when the clipboard could not be read: it is then left as it is. */
type Snapshot = ClipboardContent | null | undefined;

/** Gives `pasteTextAtCurrentCursor`. When that answers false, the text has stayed on the clipboard. */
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
    // What the person had copied is still owed to them.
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
