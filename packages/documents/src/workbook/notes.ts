// Reads the texts of a sheet that aren't in its cells: comments, text boxes and charts.
import { chartText } from "../drawings.ts";
import { joinLines } from "../lines.ts";
import type { Document, Element } from "../xml.ts";

/** Of each series in a chart. All of them are in the cells of the workbook. */
const MOST_VALUES = 12;

/** What both ways of opening a file have in common. */
interface Source {
  has(part: string): boolean;
  relations(part: string): Relation[] | Promise<Relation[]>;
  xml(part: string): Document | Promise<Document>;
}

interface Relation {
  kind: string;
  target: string;
}

/** `part` is the sheet's. */
export async function readNotes(source: Source, part: string): Promise<string[]> {
  const notes: string[] = [];
  // Some programs name parts that they don't write.
  const partsOf = async (holder: string) => (await source.relations(holder)).filter(({ target }) => source.has(target));
  const relations = await partsOf(part);
  const hasThreads = relations.some(({ kind }) => kind === "threadedComment");
  for (const { kind, target } of relations) {
    // Newer comments are also in the older list, but with a note about new versions of Excel.
    if (kind === "threadedComment" || (kind === "comments" && !hasThreads))
      for (const text of named(await source.xml(target), "text"))
        notes.push(`批注 ${(text.parentNode as Element).getAttribute("ref")}：${joinLines(wordsOf(text))}`);
    if (kind !== "drawing") continue;
    for (const box of named(await source.xml(target), "txBody")) notes.push(joinLines(paragraphsOf(box)));
    for (const inside of await partsOf(target))
      if (inside.kind === "chart")
        notes.push(`图表：${joinLines(chartText((await source.xml(inside.target)).documentElement!, MOST_VALUES))}`);
  }
  return notes.filter((note) => !/(^|：)$/.test(note));
}

const named = (parent: Document | Element, name: string) => Array.from(parent.getElementsByTagNameNS("*", name));

/** In newer comments, the text is in the element itself. */
function wordsOf(text: Element): string {
  const parts = named(text, "t").filter(({ parentNode }) => parentNode?.nodeName.replace(/^.*:/, "") !== "rPh");
  return parts.length > 0 ? parts.map(({ textContent }) => textContent).join("") : (text.textContent ?? "");
}

const paragraphsOf = (element: Element) => named(element, "p").map(wordsOf).join("\n");
