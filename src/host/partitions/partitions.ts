// Creates the partitions of the managed browser: the folders of their profiles, and the options for starting them.
import { join } from "node:path";
import type { BrowserAccess } from "../browser/access.ts";
import { findBrowser, NO_BROWSER } from "../browser/find.ts";
import { type BrowserOptions, startBrowser } from "../browser/process.ts";
import type { Host, HostOptions } from "../host.ts";
import { APP_HOST, FILE_HOST_ENDING } from "../server/origins.ts";
import type { PartitionRules, Partitions } from "./contract.ts";
import { BrowserPartition } from "./partition.ts";
import { createPictures } from "./pictures.ts";

export interface PartitionsOptions
  extends Pick<HostOptions, "folder" | "logFolder" | "test">,
    Pick<Host, "channel" | "files" | "dialogs" | "clipboard" | "folders"> {
  /** The port of the server for local files. */
  port: number;
  windowBrowser: Pick<BrowserAccess, "page">;
}

export function createPartitions(options: PartitionsOptions): Partitions & { end(): Promise<void> } {
  const opened = new Map<string, BrowserPartition>();
  const pictures = createPictures(options.channel);
  let standardUserAgent: string | undefined;

  /**
   * The user agent is an option of the start, so it must be known before. It is read from the browser with the
   * program's windows, which is the same program.
   */
  async function askUserAgent(plain: BrowserOptions): Promise<string> {
    const ofWindows = await options.windowBrowser
      .page()
      ?.command?.("Browser.getVersion")
      // Fails if that window is just being closed.
      .catch(() => undefined);
    if (ofWindows) return ofWindows.userAgent as string;
    const probe = startBrowser(plain);
    try {
      return (await probe.client.send("Browser.getVersion")).userAgent as string;
    } finally {
      await probe.end();
    }
  }

  function create(name: string, rules: PartitionRules): BrowserPartition {
    const program = findBrowser();
    if (!program) throw new Error(NO_BROWSER);
    const plain: BrowserOptions = {
      program,
      profileFolder: join(options.folder, "partitions", /\w*$/.exec(name)![0]),
      logFile: join(options.logFolder, "managed-browser.log"),
      headless: true,
      scrollbars: true,
      keyring: !options.test,
      openPort: false,
      hosts: [`*${FILE_HOST_ENDING} 127.0.0.1:${options.port}`, `${APP_HOST} ~NOTFOUND`],
    };
    async function browserOptions(): Promise<BrowserOptions> {
      standardUserAgent ??= (await askUserAgent(plain)).replace("Headless", "");
      const userAgent = `--user-agent=${rules.userAgent(standardUserAgent)}`;
      // A page from the browser's cache would not run the host's scripts again.
      return { ...plain, flags: [userAgent, "--deny-permission-prompts", "--disable-back-forward-cache"] };
    }
    return new BrowserPartition(browserOptions, { ...options, rules, pictures });
  }

  return {
    open(name, rules) {
      const partition = opened.get(name) ?? create(name, rules);
      opened.set(name, partition);
      return partition;
    },
    async end() {
      await Promise.all([...opened.values()].map((partition) => partition.end()));
    },
  };
}
