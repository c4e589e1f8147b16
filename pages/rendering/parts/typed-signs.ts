// In what a person wrote, some signs are no formatting: "__init__.py" and "2*3*4" mean just what they say.
import type { Nodes, Parents, PhrasingContent, Root } from "mdast";
import { textNode } from "../markdown/text-nodes.ts";

/** A word or number goes on there, also beyond a dot. Chinese has no blanks, so that bold words touch others. */
const WORD = "(?![\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}])[\\p{L}\\p{N}]";
const WORD_BEFORE = new RegExp(`${WORD}\\.?$`, "u");
const WORD_AFTER = new RegExp(`^\\.?${WORD}`, "u");

/** An emphasis that touches a word on its outer side stays as it was typed. */
export function remarkTypedSigns() {
  return (tree: Root, file: { toString(): string }) => {
    const source = file.toString();
    const visit = (parent: Parents) => {
      const children: Nodes[] = [];
      for (const child of parent.children) {
        if ("children" in child) visit(child);
        for (const piece of spellOut(child, source) ?? [child]) {
          const last = children.at(-1);
          // A chip's token must not be torn apart.
          if (last?.type === "text" && piece.type === "text")
            children[children.length - 1] = textNode(last.value + piece.value);
          else children.push(piece);
        }
      }
      parent.children = children as typeof parent.children;
    };
    visit(tree);
  };
}

function spellOut(node: Nodes, source: string): PhrasingContent[] | null {
  if (node.type !== "emphasis" && node.type !== "strong" && node.type !== "delete") return null;
  const [start, end] = [node.position?.start.offset, node.position?.end.offset];
  const [first, last] = [node.children[0]?.position?.start.offset, node.children.at(-1)?.position?.end.offset];
  if (start === undefined || end === undefined) return null;
  if (!WORD_BEFORE.test(source.slice(Math.max(0, start - 3), start)) && !WORD_AFTER.test(source.slice(end, end + 3)))
    return null;
  const signs = { emphasis: 1, strong: 2, delete: 2 }[node.type];
  return [
    textNode(source.slice(start, first ?? start + signs)),
    ...node.children,
    textNode(source.slice(last ?? end - signs, end)),
  ];
}
