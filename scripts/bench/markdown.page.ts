// The editors on Markdown that nobody here wrote: every distinct README file of the installed packages is read and written back,
// and another parser says whether it still means the same.
import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { toEditorText } from "../../pages/files/preview/text-shape.ts";
import { meaningOf, openEditor, startEditorPages } from "../../pages/rendering/editor/test-support.ts";
import type { Figure, Measurement } from "./parts/figures.ts";

const PACKAGES = join(import.meta.dirname, "../../node_modules");

/** Matches what the editors may keep as source text: HTML, front matter, and the definitions of links and footnotes. */
const MAY_BE_RAW = /^(?:<|---|\[[\s\S]+?\]:)/;

const measure: Measurement = async () => {
  const names = globSync("**/[Rr][Ee][Aa][Dd][Mm][Ee].md", { cwd: PACKAGES });
  // Files are prepared in the same way as when the program opens them in an editor.
  const files = new Map(names.map((name) => [toEditorText(readFileSync(join(PACKAGES, name), "utf8")), name]));
  const found = { differing: [], losing: [], raw: [], unsteady: [], stray: [] } as Record<string, string[]>;
  const pages = await startEditorPages();
  try {
    const page = await openEditor(pages);
    for (const [text, name] of files) {
      const { written, rawBlocks, isSteady, strayChanges } = await page.evaluate((markdown) => {
        const saved = editorTrial.savePad(markdown);
        const isSteady = editorTrial.savePad(saved) === saved;
        return {
          written: editorTrial.rewrite(markdown),
          rawBlocks: editorTrial.rawBlocks(markdown),
          isSteady,
          strayChanges: editorTrial.strayChanges(markdown, 20).length,
        };
      }, text);
      const [before, after] = [meaningOf(text), meaningOf(written)];
      const kept = new Set(after.contents);
      if (before.structure.join("\n") !== after.structure.join("\n")) found.differing!.push(name);
      if (before.contents.some((piece) => !kept.has(piece))) found.losing!.push(name);
      if (rawBlocks.some((block) => !MAY_BE_RAW.test(block))) found.raw!.push(name);
      if (!isSteady) found.unsteady!.push(name);
      if (strayChanges > 0) found.stray!.push(name);
    }
  } finally {
    await pages.close();
  }
  const rows = (what: string, those: string[], goal: number): Record<string, Figure | string> => ({
    [what]: { value: (those.length / files.size) * 100, unit: "%", goal },
    [`  ${what}: ${those.length}`]: those.join(" "),
  });
  return {
    "distinct README files": String(files.size),
    ...rows("files that mean something else once written", found.differing!, 2),
    ...rows("files that lose a word, an address or code", found.losing!, 0),
    ...rows("files with Markdown in a raw block", found.raw!, 0),
    ...rows("files in which a letter changes more than its block", found.stray!, 0),
    ...rows("files whose second save in the pad differs", found.unsteady!, 2),
  };
};
export default measure;
