import { startChatToolsWatcher } from "../lib/chat-tools/tools-watcher.ts";
import { tellWindows } from "../lib/streams/tell-windows.ts";
import type { StartContext } from "./start-context.ts";

/** The toolbox of every window follows the file. */
export function watchChatTools({ host }: StartContext): void {
  startChatToolsWatcher(() => tellWindows(host.windows.all(), "chat-tool:custom-tool-changed"));
}
