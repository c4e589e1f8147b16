// Making an archive takes minutes. That it would lack a module can be told in a moment.
import { globSync, readFileSync } from "node:fs";
import { builtinModules } from "node:module";
import { join } from "node:path";
import { expect, test } from "vitest";
import { readImports } from "../check-imports.ts";
import { NOT_SHIPPED, SHIPPED } from "./bundle.ts";

const ROOT = join(import.meta.dirname, "../..");
/** Named inside scripts for macOS. */
const SYSTEM_FRAMEWORKS = ["Foundation", "Cocoa", "stdlib"];
const read = (path: string) => readFileSync(join(ROOT, path), "utf8");

function isShipped(path: string): boolean {
  const places = path.split("/").map((_name, depth, names) => names.slice(0, depth + 1).join("/"));
  return places.some((place) => SHIPPED.includes(place)) && !places.some((place) => NOT_SHIPPED.test(place));
}

test("all that a shipped module imports is shipped too", () => {
  const { packages } = JSON.parse(read("package-lock.json"));
  const isThere = (target: string) => {
    if (SYSTEM_FRAMEWORKS.includes(target) || isShipped(target)) return true;
    const library = packages[`node_modules/${/^(@[^/]+\/)?[^/]+/.exec(target)![0]}`];
    return target.startsWith("node:") || builtinModules.includes(target) || (library && !library.dev);
  };
  const missing = globSync("{src,services,scripts,packages/*/src}/**/*.ts", { cwd: ROOT })
    .map((path) => path.replaceAll("\\", "/"))
    .filter(isShipped)
    .flatMap((path) => readImports(path, read(path)))
    .filter(({ target, onlyTypes }) => !onlyTypes && !isThere(target));
  expect(missing.map(({ from, target }) => `${from}: ${target}`)).toEqual([]);
});
