import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { checkImports } from "./check-imports.ts";

test("the frame imports the areas of the pages, and none of them imports the frame", async () => {
  const root = mkdtempSync(join(tmpdir(), "imports-"));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const files = {
    "pages/shell/frame.ts": 'import "../conversation/view.ts";',
    "pages/conversation/view.ts": 'import type { Frame } from "../shell/frame.ts";',
    "pages/browser/panel.ts": 'const frame = import("../shell/frame.ts");',
    "pages/testing/preview.ts": 'import "../shell/frame.ts";',
  };
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
  const problems = await checkImports(root);
  expect(problems.map((problem) => problem.split(":")[0]).sort()).toEqual([
    "pages/browser/panel.ts",
    "pages/conversation/view.ts",
  ]);
});
