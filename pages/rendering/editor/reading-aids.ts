// Adds ids for the outline and marks for the find bar to a read-only editor. They are decorations, so the document
// doesn't change.
import { Extension } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { Plugin, PluginKey } from "@tiptap/pm/state";
import { Decoration, DecorationSet, type EditorView } from "@tiptap/pm/view";
import { isDiagramBlock } from "./code-block-node.ts";
import { markAttributes, offerOwnSearch, revealMark, type Search, type Span } from "./find-marks.ts";
import { createHeadingIds } from "./heading-ids.ts";

const matches = new PluginKey<DecorationSet>("findMatches");

export const readingAids = Extension.create({
  name: "readingAids",
  addProseMirrorPlugins() {
    const { editor } = this;
    return [
      new Plugin({ props: { decorations: ({ doc }) => (editor.options.editable ? null : headingIdsOf(doc)) } }),
      new Plugin({
        key: matches,
        state: {
          init: () => DecorationSet.empty,
          apply: (change, set: DecorationSet) =>
            change.getMeta(matches) ?? (change.docChanged ? DecorationSet.empty : set),
        },
        props: { decorations: (state) => (editor.options.editable ? null : matches.getState(state)) },
        view(view) {
          offerOwnSearch(view.dom, (search) => searchDocument(search, view));
          return {};
        },
      }),
    ];
  },
});

const headingIds = new WeakMap<Node, DecorationSet>();

function headingIdsOf(doc: Node): DecorationSet {
  const known = headingIds.get(doc);
  if (known) return known;
  const idFor = createHeadingIds();
  const decorations: Decoration[] = [];
  doc.descendants((node, position) => {
    if (node.type.name === "heading" && node.textContent.trim()) {
      decorations.push(Decoration.node(position, position + node.nodeSize, { id: idFor(node.textContent) }));
    }
    return !node.isTextblock;
  });
  headingIds.set(doc, DecorationSet.create(doc, decorations));
  return headingIds.get(doc)!;
}

function searchDocument(search: Search, view: EditorView): void {
  const { doc } = view.state;
  const spans = new Map<number, Span>();
  const reveal = (index: number) => revealMark(view.dom.querySelector(`[data-velmora-find-index="${index}"]`));
  doc.descendants((node, position) => {
    if (node.isText) {
      for (const { from, to, index } of search.match(node.text!, reveal)) {
        spans.set(index, { from: position + from, to: position + to, index });
      }
    } else if (node.isLeaf && node.type.name !== "hardBreak") {
      // Nodes such as pictures and raw HTML have no text in the document, so their rendered content is searched.
      const drawn = view.nodeDOM(position);
      if (drawn) search.visit(drawn);
    }
    return !(node.type.spec.code && isDiagramBlock(node));
  });
  if (spans.size === 0) return;

  const decorate = ({ from, to, index }: Span, isActive: boolean) =>
    Decoration.inline(from, to, { nodeName: "mark", ...markAttributes(index, isActive) }, { index });
  const show = (set: DecorationSet) => {
    if (!view.isDestroyed && view.state.doc === doc) view.dispatch(view.state.tr.setMeta(matches, set));
  };
  const all = DecorationSet.create(
    doc,
    Array.from(spans.values(), (span) => decorate(span, false)),
  );
  search.add({
    activate(index) {
      const span = spans.get(index);
      const plain = span ? all.find(span.from, span.to, (spec) => spec.index === index) : [];
      show(span ? all.remove(plain).add(doc, [decorate(span, true)]) : all);
    },
    clear: () => show(DecorationSet.empty),
  });
}
