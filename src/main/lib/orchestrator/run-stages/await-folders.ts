// Before a run looks at folders on other disks and shares, it gives them the time that they need to answer.
import { awaitDisks } from "../../storage/away-disks.ts";
import type { MessageRequest } from "./order.ts";
import { unlessStopped } from "./stop.ts";

/** The page shows what the run waits for. Afterwards, a folder may still be away. */
export async function awaitFolders(
  paths: readonly string[],
  { stop, pause, reporter }: Pick<MessageRequest, "stop" | "pause" | "reporter">,
): Promise<void> {
  const tell = (path?: string) => {
    if (!stop.aborted && !pause.aborted) reporter.awaitsFolder(path);
  };
  await unlessStopped(stop, awaitDisks(paths, tell));
}
