import { startChatToolsWatcher } from "../lib/chat-tools/tools-watcher.ts";
import type { StartContext } from "./start-context.ts";

/** The toolbox of every window follows the file. */
export function watchChatTools({ services }: StartContext): void {
  startChatToolsWatcher(() => services.agents.tellWindows("chat-tool:custom-tool-changed"));
}
