// A separate port for phones, with only their page and the relay's socket, under any host name. People may make it
// available through a proxy, which would not be safe for the service's main port.

import { createServer, type IncomingMessage, type Server } from "node:http";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { drawPort, listen } from "../instance.ts";
import type { Log } from "../log.ts";
import { servePhonePage } from "./phone-page.ts";
import { keepPhonePort, readPhonePort } from "./phone-port.ts";
import { Relay, type RelayOptions } from "./relay.ts";

const RELAY_PATH = "/phone-relay/ws";

/** Never fails, since the service also works without a phone. Returns the function that ends it. */
export async function startPhoneServer(
  dataDir: string,
  logins: RelayOptions["logins"],
  log: Log,
): Promise<() => Promise<void>> {
  const relay = new Relay({ logins });
  const server = createServer((request, response) => servePhonePage(request.method, pathOf(request), response));
  server.on("upgrade", (request, socket, head) => {
    if (pathOf(request) === RELAY_PATH) relay.accept(request, socket, head);
    else socket.destroy();
  });
  try {
    const port = await listenOnOwnPort(server, dataDir);
    server.on("error", (error) => log.write("phone-failed", { reason: error.message }));
    log.write("phone-started", { port });
  } catch (error) {
    log.write("phone-failed", { reason: errorMessage(error) });
    console.error(`手机直连不可用：${errorMessage(error)}`);
  }
  return async () => {
    const closed = new Promise((resolve) => server.close(resolve));
    relay.close();
    server.closeAllConnections();
    await closed;
  };
}

const pathOf = ({ url = "" }: IncomingMessage) => url.split("?")[0]!;

async function listenOnOwnPort(server: Server, dataDir: string): Promise<number> {
  const known = readPhonePort(dataDir);
  for (;;) {
    const port = known?.port ?? drawPort();
    const isOurs = await listen(server, port);
    if (known ? known.isOurs !== isOurs : isOurs) keepPhonePort(dataDir, { port, isOurs });
    if (isOurs) return port;
    if (known) throw new Error(`端口 ${port} 被其他程序占用`);
  }
}
