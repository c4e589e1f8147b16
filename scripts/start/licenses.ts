// Licences and notices must go along with what is built from other people's packages.
import { readdirSync, readFileSync } from "node:fs";
import { basename, join } from "node:path";
import type { Plugin } from "vite";

const PACKAGE = /^.*[\\/]node_modules[\\/](?:@[^\\/]+[\\/])?[^\\/]+/;
/** Style sheets that others import are no modules. */
const IMPORTED_STYLES = /@import "(?![./])((?:@[^"/]+\/)?[^"/]+)/g;
const LEGAL_TEXT = /^(?:licen[cs]e|copying|copyright|notice|third.?party)[^.]*(?:\.(?:md|txt|markdown))?$/i;
const READ_ME = /^readme(?:\.(?:md|txt|markdown))?$/i;

/** Writes the texts of all packages of which the build has taken something into one file of its output. */
export function collectLicenses(root: string, fileName: string): Plugin {
  return {
    name: "collect-licenses",
    // Not after each change during development.
    apply: (_config, { command, mode }) => command === "build" && mode === "production",
    generateBundle(_options, bundle) {
      const modules = Object.values(bundle).flatMap((file) => (file.type === "chunk" ? file.moduleIds : []));
      const folders = modules.flatMap((id) => {
        if (id.startsWith("\0")) return [];
        const folder = PACKAGE.exec(id)?.[0];
        if (folder) return [folder];
        const styles = id.endsWith(".css") ? readFileSync(id, "utf8").matchAll(IMPORTED_STYLES) : [];
        return Array.from(styles, ([, name]) => join(root, "node_modules", name!));
      });
      this.emitFile({ type: "asset", fileName, source: joinLicenses(new Set(folders)) });
    },
  };
}

function joinLicenses(folders: Iterable<string>): string {
  const packagesByText = new Map<string, string[]>();
  for (const folder of folders) {
    const { name, version, license } = JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
    const text = readLegalTexts(folder);
    packagesByText.set(text, [...(packagesByText.get(text) ?? []), `${name} ${version} (${license})`]);
  }
  const parts = Array.from(packagesByText, ([text, packages]) => `${packages.sort().join("\n")}\n\n${text}\n`);
  return parts.sort().join(`\n${"=".repeat(80)}\n\n`);
}

/** Some packages also hold works of others, with texts in their folders. A few name their licence only in their readme. */
function readLegalTexts(folder: string): string {
  const files = readdirSync(folder, { recursive: true, encoding: "utf8" }).filter((path) => !/node_modules/.test(path));
  const legal = files.filter((path) => LEGAL_TEXT.test(basename(path)));
  const found = legal.length > 0 ? legal : files.filter((path) => READ_ME.test(path));
  return found
    .sort()
    .map((path) => readFileSync(join(folder, path), "utf8").trim())
    .join("\n\n");
}
