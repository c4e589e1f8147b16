import { createHash } from "node:crypto";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { crc32 } from "node:zlib";
import { afterEach, beforeEach, expect, test } from "vitest";
import { prepareWindowsRuntimeArchive } from "./windows-runtime-archive.ts";

let resources: string;
let cache: string;
beforeEach(() => {
  const folder = mkdtempSync(join(tmpdir(), "velmora-test-"));
  resources = join(folder, "resources");
  cache = join(folder, "cache");
  mkdirSync(resources);
});
afterEach(() => rmSync(join(resources, ".."), { recursive: true, force: true }));

/** An archive whose entries are stored as they are. */
function zip(files: Record<string, string>): Buffer {
  const entries: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const [name, text] of Object.entries(files)) {
    const common = Buffer.alloc(26);
    common.writeUInt16LE(20, 0);
    common.writeUInt32LE(crc32(text), 10);
    common.writeUInt32LE(text.length, 14);
    common.writeUInt32LE(text.length, 18);
    common.writeUInt16LE(name.length, 22);
    const entry = Buffer.concat([Buffer.from("PK\x03\x04"), common, Buffer.from(name + text)]);
    const rest = Buffer.alloc(14);
    rest.writeUInt32LE(offset, 10);
    directory.push(Buffer.from("PK\x01\x02\x14\0"), common, rest, Buffer.from(name));
    entries.push(entry);
    offset += entry.length;
  }
  const end = Buffer.alloc(22);
  end.write("PK\x05\x06", "latin1");
  end.writeUInt16LE(entries.length, 8);
  end.writeUInt16LE(entries.length, 10);
  end.writeUInt32LE(Buffer.concat(directory).length, 12);
  end.writeUInt32LE(offset, 16);
  return Buffer.concat([...entries, ...directory, end]);
}

function ship(archive: Buffer, sha256 = createHash("sha256").update(archive).digest("hex")): string {
  writeFileSync(join(resources, "windows-runtime.zip"), archive);
  writeFileSync(join(resources, "windows-runtime.json"), JSON.stringify({ sha256 }));
  return join(cache, sha256);
}

test("without an archive the resources themselves serve", async () => {
  expect(await prepareWindowsRuntimeArchive(resources, cache)).toBe(resources);
});

test("the archive is unpacked once, also over what a broken start left behind", async () => {
  const folder = ship(zip({ "git/": "", "git/bin/sh.exe": "shell", "python.exe": "python" }));
  mkdirSync(join(folder, "half"), { recursive: true });
  mkdirSync(`${folder}.preparing`);
  expect(await prepareWindowsRuntimeArchive(resources, cache)).toBe(folder);
  expect(readdirSync(folder).sort()).toEqual([".complete", "git", "python.exe"]);
  expect(readFileSync(join(folder, "git/bin/sh.exe"), "utf8")).toBe("shell");
  expect(existsSync(`${folder}.preparing`)).toBe(false);

  rmSync(join(resources, "windows-runtime.zip"));
  expect(await prepareWindowsRuntimeArchive(resources, cache)).toBe(folder);
});

test.each([
  ["a hash in capitals", () => ship(zip({ a: "" }), "A".repeat(64)), "invalid SHA-256"],
  ["another hash", () => ship(zip({ a: "" }), "a".repeat(64)), "checksum mismatch"],
  ["an entry that leads out of the folder", () => ship(zip({ ok: "", "../../out": "x" })), "invalid relative path"],
])("%s is refused and leaves nothing behind", async (_, prepare, message) => {
  prepare();
  await expect(prepareWindowsRuntimeArchive(resources, cache)).rejects.toThrow(message);
  expect(existsSync(cache) ? readdirSync(cache) : []).toEqual([]);
  expect(existsSync(join(resources, "../out"))).toBe(false);
});
