// Wide tables and long formulas scroll within their own frames, which can get the focus. This adds labels for screen
// readers. The points and numbers of lists stand where their words begin, which is at the right in Arabic and Hebrew.

export const TABLE_NAME = "表格";

interface HtmlNode {
  tagName?: string;
  properties?: Record<string, unknown>;
  children?: HtmlNode[];
}

export function rehypeScrollFrames() {
  return function visit({ tagName, properties, children = [] }: HtmlNode): void {
    if (tagName === "table") properties!.ariaLabel = TABLE_NAME;
    if (tagName === "ul" || tagName === "ol") properties!.dir = "auto";
    const classes = properties?.className;
    if (Array.isArray(classes) && classes.includes("katex-display")) {
      Object.assign(properties!, { role: "group", ariaLabel: "公式" });
    } else {
      children.forEach(visit);
    }
  };
}
