// Marks what must not break: an amount that breaks behind its minus reads as a positive one, also within a text. Of tables, it
// also marks long texts, since these become a tower of single words in a narrow column.

interface HtmlNode {
  type: string;
  value?: string;
  tagName?: string;
  properties?: Record<string, unknown>;
  children?: HtmlNode[];
}

/** A number, amount or date, with a short word at most: "-¥1,345.60", "12月28日 周一", "3.5 kg". */
const FIGURE = /^(?=.*\d)(?!.*\p{L}{4}).{1,24}$/u;
const LONG_TEXT = 12;
const NEGATIVE_AMOUNT = /([-−]\s?\p{Lu}{0,3}\p{Sc}\s?\d[\d,.]*)/u;
/** Their texts may be looked at as a whole. */
const LEFT_ALONE = ["pre", "code", "a"];

export function rehypeFigures() {
  return function visit(node: HtmlNode): void {
    const { tagName = "", properties, children } = node;
    if (!children || LEFT_ALONE.includes(tagName)) return;
    if (tagName === "td") {
      const text = textOf(node).trim();
      if (FIGURE.test(text)) {
        properties!.dataFigure = "";
        return;
      }
      if (text.length >= LONG_TEXT) properties!.dataLongText = "";
    }
    children.forEach(visit);
    node.children = children.flatMap((child) => (child.type === "text" ? keepAmounts(child) : child));
  };
}

function keepAmounts(text: HtmlNode): HtmlNode[] {
  const parts = text.value!.split(NEGATIVE_AMOUNT);
  if (parts.length === 1) return [text];
  return parts.map((value, index) => {
    const part = { type: "text", value };
    const isAmount = index % 2 === 1;
    return isAmount ? { type: "element", tagName: "span", properties: { dataFigure: "" }, children: [part] } : part;
  });
}

const textOf = ({ value, children = [] }: HtmlNode): string => value ?? children.map(textOf).join("");
