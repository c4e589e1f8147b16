import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, test } from "vitest";
import { claimInstance, type SecondStart } from "./instance.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "instance-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test("of several starts at once one gets the folder, and hears the others' arguments", async () => {
  const claims = await Promise.all(
    ["a", "b", "c", "d"].map((name) => claimInstance(folder, { argv: [name], cwd: `/${name}` })),
  );

  expect(claims.filter(Boolean)).toHaveLength(1);
  // The others came before it listened.
  const heard: SecondStart[] = [];
  claims.find(Boolean)!.onSecondStart((start) => heard.push(start));
  await expect.poll(() => heard).toHaveLength(3);
  expect(heard).toContainEqual({ argv: ["d"], cwd: "/d" });

  claims.find(Boolean)!.release();
  const next = await claimInstance(folder, { argv: [], cwd: "/" });
  expect(next).not.toBeNull();
  next!.release();
});

test("a second start is answered without closing its half of the connection, which Windows can't", async () => {
  const heard: SecondStart[] = [];
  const instance = await claimInstance(folder, { argv: [], cwd: "/" });
  instance!.onSecondStart((start) => heard.push(start));
  const socket = connect(join(folder, "instance.sock"));
  socket.write(`${JSON.stringify({ argv: ["a\nb"], cwd: "/" })}\n`);
  expect(await text(socket)).toBe("taken");
  expect(heard).toEqual([{ argv: ["a\nb"], cwd: "/" }]);
  instance!.release();
});

test("a garbled lock file is made anew", async () => {
  writeFileSync(join(folder, "instance.lock"), "garbled".repeat(200));
  const instance = await claimInstance(folder, { argv: [], cwd: "/" });
  expect(instance).not.toBeNull();
  instance!.release();
});
