// Opens the editor's test page, and parses Markdown with a different parser than the editor's, to compare meanings.
import type { Nodes, Root } from "mdast";
import type { Page } from "playwright-core";
import remarkGfm from "remark-gfm";
import remarkParse from "remark-parse";
import { unified } from "unified";
import { startTestPages, type TestPages } from "../../testing/test-pages.ts";
import { replaceEmojiCodes } from "./refine-tokens.ts";

export interface Shown {
  value: string;
  editing?: boolean;
  disabled?: boolean;
  codeTheme?: string;
  finds?: boolean;
  /** The host doesn't pass edits back to the editor until the test does so. */
  isSlow?: boolean;
  /** Shows the value in the code viewer, as a file with this name. With `oldCode`, it is shown as a diff. */
  codeOf?: string;
  oldCode?: string;
}

declare global {
  var editorTrial: {
    show(changes: Partial<Shown>): void;
    /** The texts that the editor has reported to its host. */
    heard: string[];
    /** Converts Markdown to the rich editor's document and back, without using the original text. */
    rewrite(markdown: string): string;
    /**
     * Types a letter at `count` places, one at a time, and returns the results in which other parts have changed too.
     */
    strayChanges(markdown: string, count: number): string[];
    /** Types an "x" after this word, and returns the new text. */
    typeBehind(markdown: string, word: string, isInPad?: boolean): string;
    removeBlock(markdown: string, index: number): string;
    outline(markdown: string): string;
    rawBlocks(markdown: string): string[];
    /** Converts Markdown to the scratch pad's document and back. */
    savePad(markdown: string): string;
    restartPad(html: string): { before: string; stored: string; after: string };
  };
}

export const startEditorPages = () => startTestPages({ entry: "rendering/editor/test-page.html" });

export async function openEditor(pages: TestPages, shown: Shown = { value: "" }): Promise<Page> {
  const page = await pages.open();
  await page.getByRole("textbox").waitFor();
  await page.evaluate((first) => editorTrial.show(first), shown);
  return page;
}

export interface Meaning {
  /** The blocks in their order, and each word with its formatting and addresses. */
  structure: string[];
  /** All words, addresses and lines of code, without regard to their place. */
  contents: string[];
}

const parser = unified().use(remarkParse).use(remarkGfm);

export function meaningOf(markdown: string): Meaning {
  const tree: Root = parser.parse(markdown);
  const definitions = new Map<string, { url: string; title?: string | null }>();
  const collect = (node: Nodes) => {
    if (node.type === "definition" && !definitions.has(node.identifier)) definitions.set(node.identifier, node);
    if ("children" in node) node.children.forEach(collect);
  };
  collect(tree);

  const [structure, contents]: [string[], string[]] = [[], []];
  const addWords = (text: string) => contents.push(...(text.match(/[\p{L}\p{N}]+/gu) ?? []));
  const visit = (node: Nodes, marks: string[]) => {
    const add = (...pieces: string[]) => structure.push(...pieces.map((one) => `${one} ${[...new Set(marks)].sort()}`));
    const descend = (...more: string[]) => {
      for (const child of "children" in node ? node.children : []) visit(child, [...marks, ...more]);
    };
    const target = "identifier" in node ? definitions.get(node.identifier) : "url" in node ? node : undefined;
    const address = `${target?.url} ${target?.title ?? ""}`;
    if (target) contents.push(target.url);
    switch (node.type) {
      case "text": {
        const text = replaceEmojiCodes(node.value);
        addWords(text);
        return add(...(text.match(/[\p{L}\p{N}]+|\S/gu) ?? []));
      }
      case "inlineCode":
        contents.push(node.value.replace(/\s+/g, " "));
        return add(`\`${node.value.replace(/\r?\n\s*/g, " ")}\``);
      case "html":
        addWords(node.value);
        return add(...node.value.trim().split(/\s+/));
      case "code": {
        const lines = node.value.split(/\r?\n/);
        contents.push(...lines.filter((line) => line.trim()));
        return add(`code ${node.lang ?? "text"}`, ...lines);
      }
      case "image":
      case "imageReference":
        addWords(node.alt ?? "");
        return add(`image ${address} ${node.alt?.replace(/\s+/g, " ")}`);
      case "link":
      case "linkReference":
        return descend(`link ${address}`);
      case "strong":
      case "emphasis":
      case "delete":
        return descend(node.type);
      case "definition":
        return;
      case "break":
        return structure.push("break");
      default: {
        const { depth, ordered, start, checked, align } = node as unknown as Record<string, unknown>;
        structure.push(`<${node.type} ${JSON.stringify({ depth, ordered, start, checked, align })}`);
        descend();
        // Missing cells at the end of a row are the same as empty ones.
        while (node.type === "tableRow" && structure.at(-2)?.startsWith("<tableCell")) structure.length -= 2;
        return structure.push(`${node.type}>`);
      }
    }
  };
  visit(tree, []);
  return { structure, contents };
}
