import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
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
