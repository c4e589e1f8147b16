// Signs that Markdown would take for its own, though people mean themselves by them: "120*60*75", "139****0172",
// "签字：____，日期：____", "\\nas\公共".
import type { Nodes } from "mdast";
import type { Data, Processor } from "unified";

const DIGIT = /\d/;
const LETTER = /[\p{L}\p{N}]/u;

/** Whether `count` such signs between two characters are a part of the text. */
const MEANT: Record<string, (count: number, before: string, after: string) => boolean> = {
  "*": (count, before, after) => count > 3 || (DIGIT.test(before) && DIGIT.test(after)),
  _: (count) => count > 2,
  "\\": (count, before, after) => count === 2 && !/[\p{L}\p{N}\\]/u.test(before) && LETTER.test(after),
};

type Construct = Extract<
  NonNullable<NonNullable<NonNullable<Data["micromarkExtensions"]>[number]["text"]>[number]>,
  { tokenize: unknown }
>;

const character = (code: number | null) => (code !== null && code > 0 ? String.fromCharCode(code) : "");

function readSigns(sign: string): Construct {
  return {
    name: "plainSigns",
    tokenize(effects, ok, nok) {
      const before = character(this.previous);
      let count = 0;
      return function next(code) {
        if (count === 0) effects.enter("data");
        if (character(code) === sign) {
          count++;
          effects.consume(code);
          return next;
        }
        effects.exit("data");
        return MEANT[sign]!(count, before, character(code)) ? ok(code) : nok(code);
      };
    },
  };
}

/** To be used after the plugins that read these signs. */
export function remarkPlainSigns(this: Processor): void {
  const text = Object.fromEntries(Object.keys(MEANT).map((sign) => [sign.charCodeAt(0), readSigns(sign)]));
  this.data().micromarkExtensions?.push({ text });
}

/**
 * What stands between two stars inside a sentence without being emphasised: a factor as in "长*宽*高", "a*b*c" and
 * "单价*3*月数", or all between the signs of two products or of two hidden names as in "张*丰、李*梅". All other words are emphasised, as in a message.
 */
const BETWEEN_STARS = /^([长宽高厚深a-z]|[\d.,]+|.*\*.*|\p{Script=Han}[、，。；（\s].*)$/isu;

/** Puts back the signs of "长*宽*高" and "张**、李**", which only what they enclose tells from those of Markdown. */
export function putBackSigns(node: Nodes): void {
  if (!("children" in node)) return;
  const children = node.children as Nodes[];
  for (const child of children) putBackSigns(child);
  const ends = (part: Nodes | undefined, end: RegExp) => part?.type === "text" && end.test(part.value);
  const isFormula = children.some((part) => ends("children" in part ? part.children[0] : part, /[=＝]/));
  node.children = children.flatMap((child, index): Nodes[] => {
    if (child.type !== "emphasis" && child.type !== "strong") return [child];
    const [first] = child.children;
    const isInside =
      child.type === "emphasis" &&
      ends(children[index - 1], /[\p{L}\p{N}]$/u) &&
      ends(children[index + 1], /^[\p{L}\p{N}]/u) &&
      (isFormula || ends(first, BETWEEN_STARS));
    if (!isInside && !ends(first, /^[、，。；：）】》,;)]/)) return [child];
    const sign = { type: "text", value: child.type === "strong" ? "**" : "*" } as const;
    return [sign, ...child.children, { ...sign }];
  }) as typeof node.children;
}
