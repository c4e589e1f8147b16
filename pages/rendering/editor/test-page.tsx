// A page with the editor, the find bar and the outline, on a fake core, for tests and measurements.
import "../../ui/fonts.ts";
import "../../ui/styles.css";
import { getSchema } from "@tiptap/core";
import type { Node as DocumentNode, ResolvedPos, Schema } from "@tiptap/pm/model";
import { EditorState } from "@tiptap/pm/state";
import { useRef, useState } from "react";
import { createRoot } from "react-dom/client";
import { createPadExtensions, showEmptyLines, toEdit } from "../../files/scratch-pad/pad-document.ts";
import { createFakeCore, publishFakeCore } from "../../testing/fake-core.ts";
import { sampleFiles } from "../../testing/gallery/sample-files.ts";
import { CodeExcerpt, TextDiff } from "../tools/code-viewer.tsx";
import { createCodeBlockNode } from "./code-block-node.ts";
import { createDocumentExtensions, parseEditorHtml } from "./document-extensions.ts";
import { DocumentOutline } from "./document-outline.tsx";
import { documentToMarkdown } from "./document-to-markdown.ts";
import { FindInDocumentBar } from "./find-in-document-bar.tsx";
import { MarkdownRichEditor } from "./markdown-rich-editor.tsx";
import { markdownToEditorHtml } from "./markdown-to-editor-html.ts";
import { readSource, type SourceText } from "./source-text.ts";
import type { Shown } from "./test-support.ts";

const core = createFakeCore();
const PICTURE = `data:image/svg+xml,${encodeURIComponent(sampleFiles.get("images/东厅.svg")!)}`;
core.answer({
  resolveFilePath: async (path) =>
    /images\/(?:东 厅.svg|照片.jpg|动图.gif|新式.webp)$/.test(path)
      ? { resolvedPath: path, stamp: "1", url: PICTURE }
      : null,
  readBinaryBase64: async (path, _access, maxSize = Infinity) =>
    (path.endsWith(".gif") ? 20_000_000 : 1_000_000) > maxSize ? null : "AA==",
  shrinkPicture: async () => "data:image/jpeg;base64,AA==",
  openExternal: async () => {},
  writeClipboardText: async () => {},
});
publishFakeCore(core);
globalThis.fakeCore = core;

const richSchema = getSchema(createDocumentExtensions(null, createCodeBlockNode({ current: "" })));
const padSchema = getSchema(createPadExtensions());
const read = (markdown: string) => parseEditorHtml(richSchema, markdownToEditorHtml(markdown));

type Write = (doc: DocumentNode, source: SourceText) => string;

const writePad: Write = (doc, source) => toEdit(doc, source).toMarkdown().join("");

const wordsOf = (text: string) => text.match(/[\p{L}\p{N}]+/gu) ?? [];

/** Returns the old lines between the first and the last difference. */
function changedLines(before: string, after: string): string {
  const [old, now] = [before.split("\n"), after.split("\n")];
  let head = 0;
  while (head < old.length && old[head] === now[head]) head++;
  let tail = 0;
  while (tail < old.length - head && old.at(-1 - tail) === now.at(-1 - tail)) tail++;
  return old.slice(head, old.length - tail).join("\n");
}

/** Whether text was inserted and nothing was removed. */
function isJustTyped(before: string, after: string): boolean {
  let place = 0;
  while (place < before.length && before[place] === after[place]) place++;
  return after.length > before.length && after.slice(place).endsWith(before.slice(place));
}

/** The part that may be written again if text changes here: its block or, in a table, its row. */
function ownBlock(around: ResolvedPos): DocumentNode {
  const row = around.depth > 2 ? around.node(-2) : null;
  return row?.type.name === "tableRow" ? row : around.parent;
}

function findStray(schema: Schema, write: Write, isDeep: boolean, markdown: string, count: number): string[] {
  const { doc, source } = readSource(schema, markdown);
  const texts = source.blocks.flatMap(({ before, text }) => [before, text]);
  const ends: number[] = [];
  doc.descendants((block, place) => {
    if (block.isTextblock) ends.push(place + block.nodeSize - 1);
    return isDeep;
  });
  const stray = write(doc, source) === markdown ? [] : [markdown];
  for (let index = 0; index < ends.length; index += Math.max(1, ends.length / count)) {
    const around = doc.resolve(ends[Math.floor(index)]!);
    // After an undo, the blocks are equal to the previous ones but not the same objects. Converting the document
    // imitates this.
    const typed = schema.nodeFromJSON(EditorState.create({ doc }).tr.insertText("x", around.pos).doc.toJSON());
    const text = write(typed, source);
    if (isJustTyped(markdown, text)) continue;
    const slot = source.blocks.findIndex(({ nodes }) => nodes.includes(around.node(1)));
    const [above, below] = [texts.slice(0, slot * 2 + 1), [...texts.slice(slot * 2 + 2), source.end]];
    const own = new Set(wordsOf(JSON.stringify(ownBlock(around)).replaceAll("\\n", " ")));
    const isStray = isDeep && wordsOf(changedLines(markdown, text)).some((word) => !own.has(word));
    if (isStray || !text.startsWith(above.join("")) || !text.endsWith(below.join(""))) stray.push(text);
  }
  return stray;
}

globalThis.editorTrial = {
  show: () => {},
  heard: [],
  rewrite: (markdown) => documentToMarkdown(read(markdown)),
  strayChanges: (markdown, count) => [
    ...findStray(richSchema, documentToMarkdown, true, markdown, count),
    ...findStray(padSchema, writePad, false, markdown, count),
  ],
  typeBehind(markdown, word, isInPad = false) {
    const { doc, source } = readSource(isInPad ? padSchema : richSchema, markdown);
    let end = 0;
    doc.descendants(({ text = "" }, place) => {
      if (!end && text.includes(word)) end = place + text.indexOf(word) + word.length;
    });
    return (isInPad ? writePad : documentToMarkdown)(EditorState.create({ doc }).tr.insertText("x", end).doc, source);
  },
  removeBlock(markdown, index) {
    const { doc, source } = readSource(richSchema, markdown);
    const rest = doc.children.filter((_block, at) => at !== index);
    return documentToMarkdown(richSchema.topNodeType.create(null, rest), source);
  },
  outline: (markdown) => read(markdown).toString(),
  rawBlocks(markdown) {
    const texts: string[] = [];
    read(markdown).descendants(({ type, attrs }) => void (type.name === "rawHtmlBlock" && texts.push(attrs.markdown)));
    return texts;
  },
  savePad: (markdown) =>
    toEdit(parseEditorHtml(padSchema, markdownToEditorHtml(markdown)))
      .toMarkdown()
      .join(""),
  restartPad(html) {
    const before = toEdit(parseEditorHtml(padSchema, html));
    const after = toEdit(showEmptyLines(readSource(padSchema, before.toMarkdown().join("")).doc));
    return { before: before.toHtml(), stored: before.toMarkdown().join(""), after: after.toHtml() };
  },
};

function Host() {
  const [shown, setShown] = useState<Shown>({ value: "" });
  const show = (changes: Partial<Shown>) => setShown((known) => ({ ...known, ...changes }));
  editorTrial.show = show;
  const body = useRef<HTMLDivElement>(null);
  const { value, editing = false, codeOf, oldCode } = shown;
  const onChange = (markdown: string) => {
    editorTrial.heard.push(markdown);
    if (!shown.isSlow) show({ value: markdown });
  };
  return (
    <div className="relative flex h-full">
      <DocumentOutline containerRef={body} contentKey="" enabled={!editing} />
      <main ref={body} className="min-w-0 flex-1 overflow-auto">
        {codeOf && oldCode && <TextDiff path={codeOf} oldText={oldCode} newText={value} />}
        {codeOf && !oldCode && <CodeExcerpt path={codeOf} contents={value} lineNumberStart={1} maxLineNumber={9999} />}
        {!codeOf && (
          <MarkdownRichEditor
            value={value}
            editing={editing}
            disabled={shown.disabled}
            savePicture={() => new Promise((resolve) => setTimeout(resolve, 100, "新图.png"))}
            codeTheme={shown.codeTheme ?? "github-light"}
            onChange={onChange}
            onSave={() => editorTrial.heard.push("(save)")}
            onCancel={() => editorTrial.heard.push("(cancel)")}
          />
        )}
      </main>
      <FindInDocumentBar
        open={shown.finds ?? false}
        rootRef={body}
        contentKey=""
        onOpenChange={(finds) => show({ finds })}
      />
    </div>
  );
}

createRoot(document.getElementById("root")!).render(<Host />);
