import { startChatToolsWatcher } from "../lib/chat-tools/tools-watcher.ts";
import type { StartContext } from "./start-context.ts";

/** The toolbox of every window follows the file. */
export function watchChatTools({ host }: StartContext): void {
  startChatToolsWatcher(() => {
    for (const { page } of host.windows.all()) if (page.alive()) page.send("chat-tool:custom-tool-changed");
  });
}
