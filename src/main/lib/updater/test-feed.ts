// A folder of releases behind a small server, with its key.
import { generateKeyPairSync, type KeyObject } from "node:crypto";
import { once } from "node:events";
import { createReadStream, mkdirSync } from "node:fs";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { writeFeed } from "../../../../scripts/release/feed.ts";

export const TARGET = `${process.platform}-${process.arch}`;

export async function startTestFeed(folder: string) {
  mkdirSync(folder, { recursive: true });
  const keys = generateKeyPairSync("ed25519");
  const server = createServer(({ url = "" }, response) => {
    if (url.endsWith(".tgz") && feed.spoil) feed.spoil(response);
    else pipeline(createReadStream(join(folder, url)), response).catch(() => response.destroy());
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const feed = {
    folder,
    feedUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/latest.json`,
    publicKey: String(keys.publicKey.export({ type: "spki", format: "pem" })),
    privateKey: keys.privateKey,
    /** Answers in place of every archive. */
    spoil: undefined as ((response: ServerResponse) => void) | undefined,
    publish: (version: string, archive: string, key: KeyObject = keys.privateKey) =>
      writeFeed(folder, { version, notes: "# 新版\n- 打开得**更快**了", archives: { [TARGET]: archive } }, key),
    [Symbol.dispose]() {
      server.close();
      server.closeAllConnections();
    },
  };
  return feed;
}
