import { once } from "node:events";
import { type AddressInfo, connect, createServer } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import { WebSocket } from "ws";
import { HOST_PATH, SOCKET_REFUSED } from "../bridge/messages.ts";
import type { PageLink } from "../bridge/page-link.ts";
import { sleepSync } from "../busy-files.ts";
import { APP_HOST } from "./origins.ts";
import { type ServerOptions, startServer } from "./server.ts";
import { acceptSocket } from "./socket.ts";

async function startPageServer(onSocket: ServerOptions["onSocket"]) {
  const silent = async () => {};
  const server = await startServer({ withPort: false, answerApp: silent, answerFile: silent, onSocket });
  const open = async () => {
    const headers = { host: APP_HOST, origin: `http://${APP_HOST}` };
    const socket = new WebSocket(`ws://127.0.0.1:${server.port}${HOST_PATH}/socket`, { headers });
    await once(
      socket.on("error", () => {}),
      "open",
    );
    return socket;
  };
  return { server, open };
}

test("a wanted port that another program holds for a moment is waited for", async () => {
  const other = createServer().listen(0, "127.0.0.1");
  await once(other, "listening");
  const { port } = other.address() as AddressInfo;
  setTimeout(() => other.close(), 200);
  const silent = async () => {};
  const server = await startServer({ port, withPort: true, answerApp: silent, answerFile: silent, onSocket() {} });
  onTestFinished(() => server.close());
  expect(server.port).toBe(port);
});

test("a port at which somebody else is asked first, at the computer's other address, isn't taken", async () => {
  const other = createServer();
  const hasAddress = await once(other.listen(0, "::1"), "listening").then(
    () => true,
    () => false,
  );
  if (!hasAddress) return;
  onTestFinished(() => void other.close());
  const { port } = other.address() as AddressInfo;
  const ports = [port];
  const silent = async () => {};
  const answers = { answerApp: silent, answerFile: silent, onSocket() {} };
  const server = await startServer({ ...answers, withPort: true, drawPort: () => ports.pop() ?? 0 });
  onTestFinished(() => server.close());
  expect(server.port).not.toBe(port);
  expect((await fetch(`http://[::1]:${server.port}`)).status).toBe(421);
});

test("a page that has shown its secret while the core was busy is let in", async () => {
  const known: WebSocket[] = [];
  const link = { connect: (socket: WebSocket) => void known.push(socket) } as unknown as PageLink;
  const { server, open } = await startPageServer((socket, connection) =>
    acceptSocket(socket, connection, () => link, 1000),
  );
  onTestFinished(() => server.close());
  const silent = await open();
  const page = await open();
  page.send("secret");
  sleepSync(1100);
  expect((await once(silent, "close"))[0]).toBe(SOCKET_REFUSED);
  expect([known.length, page.readyState]).toEqual([1, WebSocket.OPEN]);
});

test("only who has shown the secret may send much, and a stranger's reset harms nobody", async () => {
  const heard: number[] = [];
  const link = { connect: (socket: WebSocket) => void socket.on("message", (data: Buffer) => heard.push(data.length)) };
  const { server, open } = await startPageServer((socket, connection) =>
    acceptSocket(socket, connection, (secret) => (secret === "secret" ? (link as unknown as PageLink) : undefined)),
  );
  onTestFinished(() => server.close());

  const refused = connect(server.port, "127.0.0.1");
  refused.write("GET / HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n");
  await once(refused, "data");
  refused.resetAndDestroy();

  const stranger = await open();
  stranger.send(Buffer.alloc(100_000), { fin: false });
  expect((await once(stranger, "close"))[0]).toBe(1006);

  const page = await open();
  page.send("secret");
  page.send(Buffer.alloc(1_000_000));
  await vi.waitFor(() => expect(heard).toEqual([1_000_000]), 5000);
});
