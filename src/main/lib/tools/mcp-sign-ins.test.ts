import { mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { configureVelmoraDataPaths } from "../storage/config-paths.ts";
import { dataPathsBelow } from "../storage/data-paths.ts";
import { ownSignInsFolder } from "./mcp-sign-ins.ts";

test("an only account keeps the sign-ins of the home folder, and one that is made later begins without any", () => {
  const home = mkdtempSync(join(tmpdir(), "velmora-home-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  mkdirSync(join(home, "dotfiles"), { mode: 0o755 });
  symlinkSync(join(home, "dotfiles"), join(home, ".mcp-auth"), "junction");
  const signIn = (folder: string, name: string) => writeFileSync(join(folder, name), "{}");
  const findFor = (account: string) => {
    configureVelmoraDataPaths(dataPathsBelow(join(home, "data/accounts", account, "desktop")));
    return ownSignInsFolder(home);
  };
  signIn(join(home, ".mcp-auth"), "notion");
  const first = findFor("first");
  signIn(first, "jira");
  const second = findFor("second");
  expect([readdirSync(findFor("first")), readdirSync(second)]).toEqual([["jira", "notion"], []]);
  if (process.platform !== "win32")
    expect([first, second].map((path) => statSync(path).mode & 0o777)).toEqual([0o700, 0o700]);
});
