// A small proxy that notes what passes through it, and a target that says what it received. All names lead to this computer.
import { createServer, request as forward, type IncomingMessage, type Server } from "node:http";
import { type AddressInfo, connect } from "node:net";

export interface TestServer {
  /** "127.0.0.1:PORT", as people write proxies. */
  address: string;
  /** What passed: "GET http://…" or "CONNECT host:port". */
  seen: string[];
  /** Of the last request. */
  headers: IncomingMessage["headers"];
  close(): Promise<void>;
}

/** `refusal` is what it says to those who want a tunnel. If that is empty, it hangs up. */
export function startProxy({ refusal }: { refusal?: string } = {}): Promise<TestServer> {
  return start((server, note) => {
    server.on("request", (incoming, response) => {
      note(incoming);
      const { "proxy-authorization": _, ...headers } = incoming.headers;
      const options = { method: incoming.method, headers, hostname: "127.0.0.1" };
      const outgoing = forward(incoming.url!, options, (answer) => {
        response.writeHead(answer.statusCode!, answer.headers);
        answer.pipe(response);
      });
      outgoing.on("error", () => response.destroy());
      incoming.pipe(outgoing);
    });
    server.on("connect", (incoming, socket, head) => {
      note(incoming);
      if (refusal !== undefined) return void socket.end(refusal && `HTTP/1.1 ${refusal}\r\n\r\n`);
      const target = new URL(`http://${incoming.url}`);
      const upstream = connect(Number(target.port), "127.0.0.1", () => {
        socket.write("HTTP/1.1 200 OK\r\n\r\n");
        upstream.write(head);
        upstream.pipe(socket).pipe(upstream);
      });
      upstream.on("error", () => socket.destroy());
      socket.on("error", () => upstream.destroy());
    });
  });
}

/** Answers with the size of the body that it received, after `delayMs`. */
export function startTarget(delayMs = 0): Promise<TestServer> {
  return start((server, note) => {
    server.on("request", async (incoming, response) => {
      note(incoming);
      let size = 0;
      for await (const piece of incoming) size += piece.length;
      setTimeout(() => response.end(String(size)), delayMs);
    });
  });
}

async function start(setUp: (server: Server, note: (incoming: IncomingMessage) => void) => void): Promise<TestServer> {
  const server = createServer();
  const result: TestServer = {
    address: "",
    seen: [],
    headers: {},
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
  setUp(server, (incoming) => {
    result.seen.push(`${incoming.method} ${incoming.url}`);
    result.headers = incoming.headers;
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  result.address = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  return result;
}
