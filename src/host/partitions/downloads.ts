// Downloads are first saved in a folder of the profile. When a file is complete, it is moved to the person's Downloads
// folder. It never replaces another file.
import { constants } from "node:fs";
import { copyFile, link, mkdir, rm } from "node:fs/promises";
import { basename, extname, join } from "node:path";
import type { ProtocolClient } from "../browser/pipe.ts";
import type { Folders } from "../host.ts";
import type { Download } from "./contract.ts";

export interface DownloadOptions {
  /** Emptied at the beginning. */
  folder: string;
  folders: Pick<Folders, "downloads">;
  ask(frameId: string, download: { url: string; name: string }): Download | null;
  /** Keeps the browser running until the returned function is called. */
  keepAlive(): () => void;
}

type End = Parameters<Download["onEnd"]>[0];

export async function receiveDownloads(client: ProtocolClient, options: DownloadOptions): Promise<void> {
  const { folder, folders } = options;
  const running = new Map<string, { download: Download | null; release(): void }>();

  async function finish(guid: string, end: End): Promise<void> {
    const entry = running.get(guid);
    if (!entry) return;
    running.delete(guid);
    const { download, release } = entry;
    const file = join(folder, guid);
    try {
      const isSaved = download && end === "completed";
      download?.onEnd(end, isSaved ? await place(file, await folders.downloads(), download.name) : undefined);
    } catch (error) {
      console.error("[host] a download could not be saved:", error);
      download?.onEnd("interrupted");
    }
    // If that fails, the file is removed at the next start.
    await rm(file, { force: true }).catch(() => {});
    release();
  }

  client.on("Browser.downloadWillBegin", ({ guid, frameId, url, suggestedFilename }) => {
    const download = options.ask(frameId as string, { url: url as string, name: suggestedFilename as string });
    running.set(guid as string, { download, release: options.keepAlive() });
    // A small file may already be complete. It is deleted then.
    if (!download) client.send("Browser.cancelDownload", { guid }).catch(() => {});
  });
  client.on("Browser.downloadProgress", ({ guid, state }) => {
    if (state !== "inProgress") void finish(guid as string, state === "completed" ? state : "cancelled");
  });
  client.onEnd(() => {
    for (const guid of [...running.keys()]) void finish(guid, "interrupted");
  });

  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true });
  const behavior = { behavior: "allowAndName", downloadPath: folder, eventsEnabled: true };
  await client.send("Browser.setDownloadBehavior", behavior);
}

/** Returns the path that the file has got. */
async function place(file: string, folder: string, wanted: string): Promise<string> {
  const extension = extname(wanted);
  const stem = basename(wanted, extension);
  for (let count = 0; ; count++) {
    const name = `${stem}${count ? ` (${count})` : ""}${extension}`;
    const target = join(folder, name);
    try {
      // Neither way replaces an existing file. Links don't work across volumes, nor on some file systems, so the file
      // is copied then.
      await link(file, target).catch(() => copyFile(file, target, constants.COPYFILE_EXCL));
      return target;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    }
  }
}
