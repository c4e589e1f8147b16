// The updater with its real client, against a feed of tiny versions.
import { generateKeyPairSync, sign } from "node:crypto";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { UpdateStatus } from "@velmora/shared/types/updater.ts";
import { create } from "tar";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { utility } from "../../../host/utility/utility.ts";
import { Updater, type UpdaterNeeds } from "./auto-updater.ts";
import { markAsFailed, removeOldCaches, removeOldVersions } from "./installation.ts";
import { startTestFeed, TARGET } from "./test-feed.ts";
import { createUpdateClient } from "./update-client.ts";
import { macSignatureSupportsAutomaticInstall } from "./update-install-policy.ts";
import { createUpdaterLogger } from "./updater-log.ts";

let home: string;
let feed: Awaited<ReturnType<typeof startTestFeed>>;
let told: UpdateStatus[];
let updater: Updater;
const switchTo = vi.fn();

beforeEach(async () => {
  for (const level of ["info", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  home = mkdtempSync(join(tmpdir(), "updater-"));
  mkdirSync(join(home, "versions/1.2.0"), { recursive: true });
  feed = await startTestFeed(join(home, "feed"));
  init();
});
afterEach(() => {
  feed[Symbol.dispose]();
  rmSync(home, { recursive: true });
  vi.restoreAllMocks();
});

function init(changes: Partial<UpdaterNeeds> = {}): void {
  const { feedUrl, publicKey } = feed;
  const client = { feedUrl, publicKey, home, version: "1.2.0", target: TARGET, utility, silenceMs: 2000 };
  updater = new Updater();
  updater.start({
    installMode: "automatic",
    automaticChecks: false,
    log: createUpdaterLogger(),
    loadClient: async () => createUpdateClient({ ...client, getFetch: async () => fetch }),
    onStatus: (status) => told?.push(status),
    switchTo,
    ...changes,
  });
  told = [];
}

function archiveOf(...extra: string[]): string {
  const [cwd, file] = [join(home, "build/top"), join(feed.folder, "new.tgz")];
  rmSync(cwd, { recursive: true, force: true });
  mkdirSync(cwd, { recursive: true });
  for (const name of ["installed-build", "../outside"]) writeFileSync(join(cwd, name), "");
  symlinkSync("installed-build", join(cwd, "link"));
  create({ cwd, file, gzip: true, sync: true, preservePaths: true }, ["installed-build", ...extra]);
  return file;
}

async function checkToTheEnd(): Promise<UpdateStatus> {
  await Promise.all([updater.check(), updater.check()]);
  await updater.check();
  await vi.waitFor(() => expect(updater.status.status).not.toMatch(/^(available|downloading|checking)$/), 20_000);
  return updater.status;
}

const versions = () => readdirSync(join(home, "versions"));

test("a higher version is downloaded once, waits for the person's word, and is found again after a restart", async () => {
  await feed.publish("1.10.0", archiveOf());
  const found = { version: "1.10.0", releaseNotes: expect.stringContaining("更快"), installMode: "automatic" };
  expect(await checkToTheEnd()).toEqual({ status: "downloaded", ...found });
  expect(told.map(({ status }) => status)).toEqual(["checking", "available", "downloading", "downloaded"]);
  expect(versions()).toEqual(["1.10.0", "1.2.0"]);

  init();
  feed.spoil = (response) => response.destroy();
  expect(await checkToTheEnd()).toMatchObject({ status: "downloaded" });
  expect(switchTo).not.toHaveBeenCalled();
  updater.quitAndInstall();
  await expect.poll(() => switchTo).toHaveBeenCalledWith("1.10.0");
});

const UNAVAILABLE = "更新暂时不可用，请稍后重试。";
const UNFINISHED = "发现 v1.3.0，但自动下载没有完成。可以重试，或下载安装包手动安装。";
const spoiled = (spoil: (typeof feed)["spoil"]) => async () => {
  feed.spoil = spoil;
  await feed.publish("1.3.0", archiveOf());
};
const bytes = () => readFileSync(join(feed.folder, "new.tgz"));

test.each<[string, () => Promise<unknown>, string]>([
  ["a foreign key", () => feed.publish("1.3.0", archiveOf(), generateKeyPairSync("ed25519").privateKey), UNAVAILABLE],
  ["a version that is a path", () => feed.publish("../9.9.9", archiveOf()), UNAVAILABLE],
  ["an altered archive", spoiled((response) => response.end(bytes().fill(1, 4, 8))), UNFINISHED],
  ["an overlong archive", spoiled((response) => response.write(Buffer.alloc(100_000))), UNFINISHED],
  ["a broken transfer", spoiled((response) => response.write("x", () => response.destroy())), UNFINISHED],
  ["a silent transfer", spoiled((response) => response.write("x")), UNFINISHED],
  ["an entry that leads out", () => feed.publish("1.3.0", archiveOf("../outside")), UNFINISHED],
  ["a link", () => feed.publish("1.3.0", archiveOf("link")), UNFINISHED],
])("%s leaves no file behind, and the next try works", async (_, publish, error) => {
  await publish();
  expect(await checkToTheEnd()).toMatchObject({ status: "error", error });
  expect(versions()).toEqual(["1.2.0"]);
  feed.spoil = undefined;
  await feed.publish("1.3.0", archiveOf());
  expect(await checkToTheEnd()).toMatchObject({ status: "downloaded" });
});

test("an update for which the disk has no room isn't downloaded, and says why", async () => {
  await feed.publish("1.3.0", archiveOf());
  const list = join(feed.folder, "latest.json");
  const text = JSON.parse(readFileSync(list, "utf8")).text.replace(/"size":\d+/, `"size":${Number.MAX_SAFE_INTEGER}`);
  const signature = sign(null, Buffer.from(text), feed.privateKey).toString("base64");
  writeFileSync(list, JSON.stringify({ text, signature }));
  feed.spoil = vi.fn();
  const error = "发现 v1.3.0，但磁盘空间不足，请先腾出一些空间，再试一次。";
  expect(await checkToTheEnd()).toMatchObject({ status: "error", error });
  expect(feed.spoil).not.toHaveBeenCalled();
});

test("nothing is downloaded of a lower version, of one that has failed here, or by a build that is installed by hand", async () => {
  await feed.publish("1.1.9", archiveOf());
  expect(await checkToTheEnd()).toEqual({ status: "not-available" });
  await feed.publish("1.3.0", archiveOf());
  init({ installMode: "manual" });
  await updater.check();
  expect(updater.status).toMatchObject({ status: "available", installMode: "manual" });
  markAsFailed(home, "1.3.0");
  init();
  expect(await checkToTheEnd()).toEqual({
    status: "error",
    version: "1.3.0",
    error: "v1.3.0 没能启动，已回到当前版本。",
  });
  expect(versions()).toEqual(["1.2.0", "1.3.0.failed"]);
});

test("old and failed versions go, but for the one before, and so does their compiled code", async () => {
  for (const version of ["0.9.0", "0.10.0", "1.1.0", "1.3.0"]) mkdirSync(join(home, "versions", version));
  const caches = join(home, "caches");
  for (const name of ["0.9.0", "0.10.0", "1.2.0", "checkout"]) mkdirSync(join(caches, name), { recursive: true });
  markAsFailed(home, "1.1.0");
  await removeOldVersions(home, "1.2.0");
  expect(versions()).toEqual(["0.10.0", "1.1.0.failed", "1.2.0", "1.3.0"]);
  await removeOldCaches(home, caches);
  expect(readdirSync(caches).sort()).toEqual(["0.10.0", "1.2.0", "checkout"]);
});

test("a full log is moved aside before the next line", () => {
  const file = join(home, "updater.log");
  writeFileSync(file, "full");
  createUpdaterLogger(file, { maxBytes: 4 }).info("发现新版本:", { a: 1 });
  expect(readFileSync(`${file}.old`, "utf8")).toBe("full");
  expect(readFileSync(file, "utf8")).toMatch(/^\d{4}-\S+Z INFO 发现新版本: \{ a: 1 \}\n$/);
});

const ROOT = "ab".repeat(20);
test.each([
  ["Authority=Developer ID Application: Maker\nSignature=adhoc", false],
  ["Authority=Developer ID Application: Maker", true],
  [`designated => identifier "a" and certificate root = H"${ROOT.toUpperCase()}"`, true],
  [`designated => certificate root = H"${"cd".repeat(20)}"`, false],
  [`designated => identifier "a"\ncertificate root = H"${ROOT}"`, false],
])("macOS installs by itself only with a lasting signature: %j", (details, isAutomatic) => {
  expect(macSignatureSupportsAutomaticInstall(details, [ROOT])).toBe(isAutomatic);
});
