// Lets connections that don't use `fetch` find their way out of this computer: WebSockets, and the bots' libraries.
import { Agent, type RequestOptions } from "node:https";
import type { Duplex } from "node:stream";
import { loadUndici } from "./load-undici.ts";
import { noteUnreached } from "./network-failure.ts";
import { findWay } from "./way-out.ts";

/** As long as `fetch` waits for a connection. */
const LIMIT_MS = 10_000;

type OnConnection = (error: Error | null, socket: Duplex) => void;

class NetworkAgent extends Agent {
  override createConnection(options: RequestOptions, callback: OnConnection): undefined {
    const { host = "", port } = options;
    const url = new URL(`https://${host?.includes(":") ? `[${host}]` : host}:${port}`);
    const connected = findWay(url, (proxy) => {
      const socket = proxy ? this.#connectThrough(proxy, options) : this.#connect(options);
      socket.catch(noteUnreached);
      return socket;
    });
    connected.then(
      (socket) => callback(null, socket),
      (error) => callback(error, undefined as unknown as Duplex),
    );
  }

  #connect(options: RequestOptions & { socket?: Duplex }): Promise<Duplex> {
    const { promise, resolve, reject } = Promise.withResolvers<Duplex>();
    const socket = super.createConnection(options)!;
    const timer = setTimeout(() => socket.destroy(new Error(`${options.host} 连接超时`)), LIMIT_MS);
    // The listener stays, since an error may come before the request has the socket.
    socket.once("secureConnect", () => resolve(socket)).on("error", reject);
    return promise.finally(() => clearTimeout(timer));
  }

  async #connectThrough(proxy: string, options: RequestOptions): Promise<Duplex> {
    if (proxy.startsWith("socks")) {
      const { Socks5ProxyAgent } = loadUndici();
      // Not in the library's types, which is why its version is pinned.
      const socks = new Socks5ProxyAgent(proxy) as unknown as {
        createSocks5Connection(host: string, port: number): Promise<Duplex>;
      };
      const socket = await socks.createSocks5Connection(options.host!, Number(options.port));
      return this.#connect({ ...options, socket });
    }
    const { promise, resolve, reject } = Promise.withResolvers<Duplex>();
    const tunnels = new Agent({ proxyEnv: { https_proxy: proxy } });
    tunnels.createConnection({ ...options, timeout: LIMIT_MS }, (error, socket) => {
      // Nobody else listens: the request doesn't have it yet, and never gets that of a proxy that has refused.
      socket?.on("error", () => {});
      if (!error) return resolve(socket);
      socket?.destroy();
      reject(error);
    });
    return promise;
  }
}

let agent: NetworkAgent | undefined;

/** For an encrypted address; others are reached directly. Keeps connections like Node's own agent. */
export function agentFor(address: string): Agent | undefined {
  if (!/^(https|wss):/.test(address)) return undefined;
  agent ??= new NetworkAgent({ keepAlive: true, scheduling: "lifo", timeout: 5000 });
  return agent;
}
