import { expect, test, vi } from "vitest";
import { createTransport } from "./mcp-transport.ts";

test("a server behind a wrapper ends with its connection, also one that doesn't mind its input", async () => {
  const server = `sleep 60 & echo '{"jsonrpc":"2.0","method":"pid","params":{"pid":'$!'}}'; wait`;
  const { transport } = createTransport("wrapped", { type: "stdio", command: "sh", args: ["-c", server] })!;
  const told = new Promise<unknown>((resolve) => {
    transport.onmessage = resolve;
  });
  await transport.start();
  const { pid } = ((await told) as { params: { pid: number } }).params;
  await transport.close();
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow("ESRCH"), 5000);
});
