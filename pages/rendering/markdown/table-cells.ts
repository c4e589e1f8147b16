// Marks the cells of tables whose width matters: an amount that breaks behind its minus reads as a positive one, and a long
// text in a narrow column becomes a tower of single words.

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

export function rehypeCellWidths() {
  return function visit({ tagName, properties, children = [] }: HtmlNode): void {
    if (tagName !== "td") {
      children.forEach(visit);
      return;
    }
    const text = children.map(textOf).join("").trim();
    if (FIGURE.test(text)) properties!.dataFigure = "";
    else if (text.length >= LONG_TEXT) properties!.dataLongText = "";
  };
}

const textOf = ({ value, children = [] }: HtmlNode): string => value ?? children.map(textOf).join("");
