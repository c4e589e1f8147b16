// The addresses of the program's pages. Each build of a page has one of its own: so the browser can show the page that it
// has kept without asking, which saves time at the start, and never shows that of an earlier build.
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { join, normalize, sep } from "node:path";

const BUILD = /[?&]build=\w+(?=#|$)/;

/** Null if the path leads out of the folder. */
export function pageFile(folder: string, path: string): string | null {
  const file = normalize(join(folder, decodeURIComponent(path)));
  return file.startsWith(normalize(folder) + sep) ? file : null;
}

/** `address` is a path such as "/index.html?window=main". It stays as it is if there is no such page. */
export function withBuild(folder: string, address: string): string {
  const build = buildOf(pageFile(folder, new URL(address, "http://page").pathname));
  return build ? address.replace(/(?=#|$)/, `${address.includes("?") ? "&" : "?"}build=${build}`) : address;
}

export const withoutBuild = (address: string) => address.replace(BUILD, "");

/** False if the page was built again since somebody got this address. */
export const isPresentBuild = ({ searchParams }: URL, file: string) => searchParams.get("build") === buildOf(file);

function buildOf(file: string | null): string | undefined {
  try {
    return file ? createHash("sha256").update(readFileSync(file)).digest("hex").slice(0, 12) : undefined;
  } catch {
    return undefined;
  }
}
