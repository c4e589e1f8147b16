import { startChatToolsWatcher } from "../lib/chat-tools/tools-watcher.ts";
import type { StartContext } from "./start-context.ts";

/** Updates the list of tools in all windows when the file changes. */
export function watchChatTools({ services }: StartContext): void {
  startChatToolsWatcher(() => services.agents.tellWindows("chat-tool:custom-tool-changed"));
}
