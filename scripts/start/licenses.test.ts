import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { build, type Rolldown } from "vite";
import { expect, onTestFinished, test } from "vitest";
import { collectLicenses } from "./licenses.ts";

test("the texts of all packages of which a build takes something are in its output, and no others", async () => {
  const root = mkdtempSync(join(tmpdir(), "licenses-"));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const write = (path: string, text: string) => {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  };
  const addPackage = (name: string, texts: Record<string, string>) => {
    write(`node_modules/${name}/package.json`, JSON.stringify({ name, version: "1.2.3", license: "MIT" }));
    write(`node_modules/${name}/index.js`, `export default "${name}"`);
    write(`node_modules/${name}/index.css`, ".a { color: red }");
    for (const [path, text] of Object.entries(texts)) write(`node_modules/${name}/${path}`, text);
  };
  addPackage("same-a", { LICENSE: "Shared words", "license.js": "no text" });
  addPackage("same-b", { LICENSE: "Shared words" });
  addPackage("@far/data", { "LICENSE.md": "Own words", "tables/LICENSE_TABLES": "Words for tables", README: "Hello" });
  addPackage("told", { "readme.md": "MIT, by somebody" });
  addPackage("style", { NOTICE: "Words for styles" });
  addPackage("unused", { LICENSE: "Words of others" });
  write("main.css", '@import "style/index.css";');
  write(
    "main.js",
    `import a from "same-a"; import b from "same-b"; import c from "@far/data"; import d from "told";
     import "unused"; import "./main.css"; console.log(a, b, c, d);`,
  );
  const { output } = (await build({
    root,
    configFile: false,
    logLevel: "silent",
    plugins: [collectLicenses(root, "licenses.txt")],
    build: { write: false, rolldownOptions: { input: join(root, "main.js") } },
  })) as Rolldown.RolldownOutput;
  const found = output.find(({ fileName }) => fileName === "licenses.txt") as Rolldown.OutputAsset;
  expect(String(found.source).split(/\n=+\n\n/)).toEqual([
    "@far/data 1.2.3 (MIT)\n\nOwn words\n\nWords for tables\n",
    "same-a 1.2.3 (MIT)\nsame-b 1.2.3 (MIT)\n\nShared words\n",
    "style 1.2.3 (MIT)\n\nWords for styles\n",
    "told 1.2.3 (MIT)\n\nMIT, by somebody\n",
  ]);
});
