// The rich editor's code block. It shows the source with a header or, in a read-only editor, the diagram that it
// describes.
import { type Editor, Node, type NodeViewRendererProps } from "@tiptap/core";
import { type Node as DocumentNode, Fragment, type TagParseRule } from "@tiptap/pm/model";
import { Plugin } from "@tiptap/pm/state";
import { Decoration, DecorationSet, type NodeView } from "@tiptap/pm/view";
import { createElement as createReactElement } from "react";
import { createRoot, type Root } from "react-dom/client";
import { copyText } from "../code/copy-text.ts";
import { getLanguageDisplayName } from "../code/languages.ts";
import { isDiagramCode } from "../diagrams/diagram-source.ts";
import { MermaidBlock } from "../diagrams/mermaid-block.tsx";
import { codeText } from "../html-to-markdown.ts";
import { codeBlocksOf, createCodeHighlightPlugin, languageOf, type ThemeReference } from "./code-colours.ts";
import { createButton, createElement, createIcon } from "./dom.ts";

/** Applies to all kinds of code blocks, and keeps their text unchanged. */
export const CODE_BLOCK_RULE: TagParseRule = {
  tag: "pre",
  preserveWhitespace: "full",
  getContent(pre, schema) {
    const code = (pre as Element).querySelector(":scope > code");
    const text = code ? codeText(code) : pre.textContent;
    return text ? Fragment.from(schema.text(text)) : Fragment.empty;
  },
};

export function createCodeBlockNode(theme: ThemeReference): Node {
  return Node.create({
    name: "codeBlock",
    group: "block",
    content: "text*",
    marks: "",
    code: true,
    defining: true,
    addAttributes: () => ({
      language: {
        default: "text",
        rendered: false,
        parseHTML: (pre) => /(?:^|\s)language-(\S+)/.exec(`${pre.firstElementChild?.className} ${pre.className}`)?.[1],
      },
    }),
    parseHTML: () => [CODE_BLOCK_RULE],
    renderHTML: ({ node }) => ["pre", ["code", { class: `language-${languageOf(node)}` }, 0]],
    addCommands: () => ({
      setCodeBlock:
        (attributes) =>
        ({ commands }) =>
          commands.setNode("codeBlock", attributes),
      toggleCodeBlock:
        (attributes) =>
        ({ commands }) =>
          commands.toggleNode("codeBlock", "paragraph", attributes),
    }),
    addNodeView: () => createCodeBlockView,
    addProseMirrorPlugins() {
      return [createCodeHighlightPlugin(theme), createCodeRenderModePlugin(this.editor)];
    },
  });
}

export function isDiagramBlock(node: DocumentNode): boolean {
  const language = languageOf(node);
  return isDiagramCode(language === "text" ? "" : `language-${language}`, node.textContent);
}

/** A node's view is only updated if the node or its decorations change. So the editor's mode is set as a decoration. */
function createCodeRenderModePlugin(editor: Editor): Plugin {
  return new Plugin({
    props: {
      decorations({ doc }) {
        const mode = { "data-velmora-render-mode": editor.options.editable ? "editing" : "preview" };
        const marks = codeBlocksOf(doc).map(({ node, position }) =>
          Decoration.node(position, position + node.nodeSize, mode),
        );
        return DecorationSet.create(doc, marks);
      },
    },
  });
}

const COPIED_MS = 2000;

function createCodeBlockView({ node: first, editor }: NodeViewRendererProps): NodeView {
  let node = first;
  let copiedTimer: ReturnType<typeof setTimeout> | undefined;
  const showCopied = (isCopied: boolean) =>
    copyButton.replaceChildren(createIcon(isCopied ? "check" : "copy"), isCopied ? "已复制" : "复制");
  const copy = async () => {
    await copyText(node.textContent);
    showCopied(true);
    clearTimeout(copiedTimer);
    copiedTimer = setTimeout(showCopied, COPIED_MS, false);
  };
  const copyButton = createButton(
    () => void copy().catch((error) => console.error("[MarkdownRichEditor] 复制失败:", error)),
  );
  showCopied(false);

  const label = createElement("span", "");
  const header = createElement("div", "velmora-code-header", label, copyButton);
  const preview = createElement("div", "velmora-mermaid-preview");
  header.contentEditable = preview.contentEditable = "false";
  const contentDOM = createElement("code", "");
  const source = createElement("div", "velmora-code-source-body", createElement("pre", "", contentDOM));
  source.spellcheck = false;
  const dom = createElement("div", "velmora-code-block", header, preview, source);
  dom.dataset.velmoraCodeBlock = "true";
  const diagram = createDiagramArea(preview);

  const update = (next: DocumentNode) => {
    if (next.type !== first.type) return false;
    node = next;
    const language = languageOf(node);
    const name = language === "text" ? "Code" : getLanguageDisplayName(language);
    if (label.textContent !== name) label.textContent = name;
    const isDiagram = !editor.options.editable && isDiagramBlock(node);
    dom.classList.toggle("velmora-code-block--mermaid", isDiagram);
    diagram.show(isDiagram ? node.textContent : null);
    return true;
  };
  update(first);
  return {
    dom,
    contentDOM,
    update,
    ignoreMutation: ({ type, target }) => type !== "selection" && !contentDOM.contains(target),
    stopEvent: ({ target }) => [header, preview].some((part) => part.contains(target as Element)),
    destroy() {
      clearTimeout(copiedTimer);
      diagram.show(null);
    },
  };
}

/** Renders after a short delay, because React may be rendering while the editor is updated. */
function createDiagramArea(area: HTMLElement): { show(code: string | null): void } {
  let root: Root | undefined;
  let wanted: string | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const draw = () => {
    if (wanted === null) {
      root?.unmount();
      root = undefined;
    } else {
      root ??= createRoot(area);
      root.render(createReactElement(MermaidBlock, { code: wanted }));
    }
  };
  return {
    show(code) {
      if (code === wanted) return;
      wanted = code;
      clearTimeout(timer);
      timer = setTimeout(draw);
    },
  };
}
