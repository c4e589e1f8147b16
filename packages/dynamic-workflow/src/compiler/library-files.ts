// The standard library's declarations that a script is checked against, read once from the TypeScript package.
import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import ts from "typescript-api";

export const ROOT_LIBRARY = "lib.es2022.d.ts";

/** File name to text: the root library and all that it refers to. */
export const TS_LIBS: ReadonlyMap<string, string> = readLibraries();

function readLibraries(): Map<string, string> {
  const folder = dirname(ts.getDefaultLibFilePath({}));
  const texts = new Map<string, string>();
  const names = new Set([ROOT_LIBRARY]);
  for (const name of names) {
    const text = readFileSync(join(folder, name), "utf8");
    texts.set(name, text);
    for (const [, library] of text.matchAll(/^\/\/\/ <reference lib="([^"]+)"/gm)) names.add(`lib.${library}.d.ts`);
  }
  return texts;
}
