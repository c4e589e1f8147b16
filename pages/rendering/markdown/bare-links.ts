// Chinese sentences have no blanks, so a bare web address seems to go on after its end. It ends at the first full-width mark.
import type { Link, PhrasingContent, Root } from "mdast";
import { FULL_WIDTH_MARKS } from "./mention-tokens.ts";
import { linkNode, textNode } from "./text-nodes.ts";

const MARK = new RegExp(`[${FULL_WIDTH_MARKS}]`);
const ADDRESS = new RegExp(`(?:https?://|www\\.)[^\\s${FULL_WIDTH_MARKS}]+`, "gi");

export function remarkBareLinks() {
  return (tree: Root) => cutLinks(tree);
}

function cutLinks(parent: { children: unknown[] }): void {
  parent.children = (parent.children as PhrasingContent[]).flatMap((node) => {
    if (node.type === "link" && isBare(node)) return cutLink(node);
    if ("children" in node) cutLinks(node);
    return [node];
  });
}

/** Written as nothing but the address itself. */
function isBare({ children, position }: Link): boolean {
  const [text] = children;
  if (children.length !== 1 || text?.type !== "text" || !position || !MARK.test(text.value)) return false;
  return position.end.offset! - position.start.offset! === text.value.length;
}

function cutLink(link: Link): PhrasingContent[] {
  const text = (link.children[0] as { value: string }).value;
  const pieces: PhrasingContent[] = [];
  let end = 0;
  for (const { 0: found, index } of text.matchAll(ADDRESS)) {
    const address = found.replace(/[?!.,:*_~'"]+$/, "");
    if (index > end) pieces.push(textNode(text.slice(end, index)));
    pieces.push(linkNode(address.startsWith("www") ? `http://${address}` : address, address));
    end = index + address.length;
  }
  return end < text.length ? [...pieces, textNode(text.slice(end))] : pieces;
}
