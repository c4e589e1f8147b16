import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { Database } from "./database.ts";
import { listenAsInstance } from "./instance.ts";
import { openLog } from "./log.ts";

test("a damaged record of the port comes back from its copy; an emptied database is no new one", async () => {
  const folder = mkdtempSync(join(tmpdir(), "damaged-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const start = async () => {
    await using server = createServer();
    return await listenAsInstance(server, folder);
  };
  const first = await start();
  for (const name of ["service.json", "service.json.bak", "service.json"]) {
    writeFileSync(join(folder, name), "{");
    expect(await start()).toEqual(first);
  }
  expect(readdirSync(folder).join()).toContain("service.json.corrupt-");

  writeFileSync(join(folder, "service.sqlite"), "");
  expect(() => new Database(join(folder, "service.sqlite"), true)).toThrow(/service\.sqlite.*空的.*从备份恢复/);
});

test.skipIf(!existsSync("/dev/full"))("a full disk costs the log its lines, and not the service its life", () => {
  const log = openLog("/dev/full");
  expect(() => log.write("started")).not.toThrow();
  log.close();
});
