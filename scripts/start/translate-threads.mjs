// Puts all code that threads may load into the compile cache, and runs none of it: imported modules are translated before the
// first of them runs, and here that one ends the import.
import { globSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";

const FOLDERS = ["packages/documents/src", "src/main/lib/{files,migration,previews,sessions}", "services/local/models"];
const TRANSLATED = "translated";

const root = join(import.meta.dirname, "../..");
const files = FOLDERS.flatMap((folder) => globSync(`${folder}/**/*.ts`, { cwd: root }))
  .filter((file) => !/\.test\.ts$|[\\/]test-/.test(file))
  .map((file) => pathToFileURL(join(root, file)).href);
const imports = [`data:text/javascript,throw "${TRANSLATED}"`, ...files].map((url) => `import ${JSON.stringify(url)};`);

await import(`data:text/javascript,${encodeURIComponent(imports.join("\n"))}`).catch((reason) => {
  if (reason !== TRANSLATED) throw reason;
});
