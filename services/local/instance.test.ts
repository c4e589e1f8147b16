import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { createServer, Server } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { listenAsInstance } from "./instance.ts";

test("whoever stands by gets the port also from a service that ends while it is asked", async () => {
  const folder = mkdtempSync(join(tmpdir(), "instance-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const ending = createServer((request) => {
    ending.close();
    request.socket.destroy();
  });
  const instance = await listenAsInstance(ending, folder);
  await using next = createServer();
  expect(await listenAsInstance(next, folder)).toEqual(instance);
});

test("a port that Windows has reserved is passed over at the first start, and a kept one is told", async () => {
  const folder = mkdtempSync(join(tmpdir(), "instance-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const refused: unknown[] = [];
  class WindowsServer extends Server {
    override listen(...args: unknown[]): this {
      if (refused.length > 0 && refused[0] !== args[0]) return super.listen(...(args as []));
      refused.push(args[0]);
      queueMicrotask(() => this.emit("error", Object.assign(new Error("reserved"), { code: "EACCES" })));
      return this;
    }
  }
  {
    await using server = new WindowsServer();
    expect((await listenAsInstance(server, folder)).port).not.toBe(refused[0]);
  }
  refused[0] = JSON.parse(readFileSync(join(folder, "service.json"), "utf8")).port;
  await expect(listenAsInstance(new WindowsServer(), folder)).rejects.toThrow("Hyper-V");
});
