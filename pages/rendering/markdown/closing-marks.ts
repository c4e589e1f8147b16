// A browser may start a line directly after a chip, even with "。". Inline code and links to files can become chips, so
// the marks that follow them are kept on their line.

interface HtmlNode {
  type: string;
  tagName?: string;
  value?: string;
  properties?: Record<string, unknown>;
  children?: HtmlNode[];
}

const CLOSING_MARKS = /^[，。、；：！？）》」』】”’…]+/;

export function rehypeClosingMarks() {
  return function visit(parent: HtmlNode): void {
    if (!parent.children || parent.tagName === "pre") return;
    parent.children.forEach(visit);
    parent.children = parent.children.flatMap((node, index, nodes) => {
      const marks = mayBeChip(node) ? CLOSING_MARKS.exec(nodes[index + 1]?.value ?? "")?.[0] : undefined;
      if (!marks) return node;
      nodes[index + 1]!.value = nodes[index + 1]!.value!.slice(marks.length);
      const children = [node, { type: "text", value: marks }];
      return { type: "element", tagName: "span", properties: { className: ["with-marks"] }, children };
    });
  };
}

const mayBeChip = ({ tagName, properties }: HtmlNode) =>
  tagName === "code" || (tagName === "a" && !/^https?:/i.test(String(properties?.href)));
