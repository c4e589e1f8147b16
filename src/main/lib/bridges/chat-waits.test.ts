import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { fsError, injectFault } from "../storage/test-fs-fault.ts";
import { ChatWaits, LastWords } from "./chat-waits.ts";

test("a file that can't be read for a moment loses nobody who waits in it", () => {
  const folder = mkdtempSync(join(tmpdir(), "chat-waits-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const log = { info() {}, warn() {}, error() {} };
  const openWaits = () => new ChatWaits(join(folder, "waits.json"), new LastWords(), log);
  const waits = openWaits();
  waits.begin({ chatId: "first", since: 1 });
  const endFault = injectFault("readFileSync", () => {
    throw fsError("EIO");
  });
  try {
    waits.begin({ chatId: "second", since: 2 });
  } finally {
    endFault();
  }
  expect(openWaits().takeOver()).toMatchObject([{ chatId: "first" }]);
});
