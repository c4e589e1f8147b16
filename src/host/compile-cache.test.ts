import { execFileSync } from "node:child_process";
import { cpSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, onTestFinished, test } from "vitest";

test("who may not write in the program's folder keeps compiled code in the home folder, apart for each installation", () => {
  const place = mkdtempSync(join(realpathSync(tmpdir()), "velmora-test-"));
  onTestFinished(() => rmSync(place, { recursive: true }));
  const [program, home] = [join(place, "1.2.3"), join(place, "home")];
  const module = join(program, "src/host/compile-cache.mjs");
  mkdirSync(home);
  cpSync(join(import.meta.dirname, "compile-cache.mjs"), module);
  const find = () =>
    execFileSync(
      process.execPath,
      [`--import=${pathToFileURL(module)}`, "-p", 'require("node:module").getCompileCacheDir()'],
      {
        env: { HOME: home, USERPROFILE: home },
        encoding: "utf8",
      },
    );
  expect(find()).toContain(join(program, "dist/compile-cache"));
  rmSync(join(program, "dist"), { recursive: true });
  writeFileSync(join(program, "dist"), "");
  expect(find()).toContain(join(home, ".cache/velmora", place.replace(":", ""), "1.2.3"));
});
