// Colours the code blocks in an editor. While someone types, the colours move with the text. A moment later, the
// changed block is coloured again.
import type { Node } from "@tiptap/pm/model";
import { Plugin, PluginKey } from "@tiptap/pm/state";
import { Decoration, DecorationSet, type EditorView } from "@tiptap/pm/view";
import { type HighlightedCode, highlightCode, highlightCodeAsync } from "../code/highlighter.ts";

export interface ThemeReference {
  readonly current: string;
}

interface CodeBlock {
  node: Node;
  position: number;
}

export function codeBlocksOf(doc: Node): CodeBlock[] {
  const blocks: CodeBlock[] = [];
  doc.descendants((node, position) => {
    if (node.type.name === "codeBlock") blocks.push({ node, position });
    return !node.isTextblock;
  });
  return blocks;
}

export const languageOf = (block: Node): string => String(block.attrs.language ?? "").trim() || "text";

const REST_MS = 120;
const colours = new PluginKey<DecorationSet>("codeColours");

export function createCodeHighlightPlugin(theme: ThemeReference): Plugin {
  return new Plugin({
    key: colours,
    state: {
      init: () => DecorationSet.empty,
      apply: (change, set: DecorationSet) => change.getMeta(colours) ?? set.map(change.mapping, change.doc),
    },
    props: { decorations: (state) => colours.getState(state) },
    view(view) {
      let seenTheme = theme.current;
      let timer: ReturnType<typeof setTimeout>;
      let round = 0;
      const schedule = (delay: number) => {
        const own = ++round;
        clearTimeout(timer);
        timer = setTimeout(() => {
          // Changing the text's elements would disturb an input method.
          if (view.composing) schedule(REST_MS);
          else void refresh(view, theme.current, () => own === round);
        }, delay);
      };
      schedule(0);
      return {
        update(_view, before) {
          if (seenTheme !== theme.current) schedule(0);
          else if (before.doc !== view.state.doc) schedule(REST_MS);
          seenTheme = theme.current;
        },
        destroy() {
          round++;
          clearTimeout(timer);
        },
      };
    },
  });
}

/** Colours the blocks one after another. Stops if the document changes, because that starts a new round. */
async function refresh(view: EditorView, theme: string, isCurrent: () => boolean): Promise<void> {
  const { doc } = view.state;
  const current = () => colours.getState(view.state)!;
  const show = (set: DecorationSet) => view.dispatch(view.state.tr.setMeta(colours, set));

  const formerCode = current()
    .find(undefined, undefined, (spec) => spec.block)
    .filter(({ from, to }) => [from, to].some((position) => !doc.resolve(position).parent.type.spec.code));
  if (formerCode.length > 0) show(current().remove(formerCode.flatMap(({ from, to }) => current().find(from, to))));

  for (const { node, position } of codeBlocksOf(doc)) {
    const [from, to, code, language] = [position + 1, position + node.nodeSize - 1, node.textContent, languageOf(node)];
    const isColoured = current().find(from, to, (spec) => spec.block === node && spec.theme === theme).length > 0;
    if (!code || isColoured || language === "text") continue;
    try {
      const known = highlightCode(code, language, theme);
      // Blocks with known colours also wait, otherwise a long text would block the page.
      if (known) await new Promise((resolve) => setTimeout(resolve));
      const result = known ?? (await highlightCodeAsync(code, language, theme));
      if (!isCurrent()) return;
      const stamp = Decoration.inline(from, to, {}, { block: node, theme });
      const others = current().remove(current().find(from, to));
      show(others.add(doc, [stamp, ...decorate(result, from)]));
    } catch (error) {
      console.error("[MarkdownRichEditor] 代码高亮失败:", error);
      if (!isCurrent()) return;
    }
  }
}

function decorate({ lines, foreground }: HighlightedCode, start: number): Decoration[] {
  const decorations: Decoration[] = [];
  let from = start;
  for (const tokens of lines) {
    for (const { content, color } of tokens) {
      const to = from + content.length;
      const standsOut = color && color.toLowerCase() !== foreground.toLowerCase();
      if (standsOut && to > from) decorations.push(Decoration.inline(from, to, { style: `color: ${color}` }));
      from = to;
    }
    from++;
  }
  return decorations;
}
