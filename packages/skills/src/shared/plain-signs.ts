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
 * Whether two stars inside a sentence multiply, count or hide a name. All other words between stars are emphasised, as in a
 * message: "这是*重点*内容", "独立样本*t*检验".
 */
function areMeant(before: string, words: string, after: string): boolean {
  return (
    // "总价=单价*数量*税率", but not "统计量*t*值=2.1".
    /[=＝]\s*[^，。；\s]*$/.test(before) ||
    (words.length > 1 && /^[^，。；\s]*[=＝]/.test(after)) ||
    // "长*宽*高", "单价*3*月数", "欠款*0.05%*天数"
    /^([长宽高厚深]|[\d.,]+%?)$/.test(words) ||
    // "a*b*c", "a*b and c*d"
    (/[a-z\d)]$/i.test(before) && /^[a-z\d(]/i.test(after) && /^[a-z]$|\s/i.test(words)) ||
    // "苹果*5箱*20元"
    (/^\d/.test(words) && /^\d/.test(after)) ||
    // In two parts of the sentence or two lines: "面积为a*b，运费为单价*件数", "张*丰、李*梅"
    /[*，。；\n]|[,;](?!\s)|^\p{Script=Han}[、（\s]/u.test(words)
  );
}

/** Puts back the signs of "长*宽*高" and "张**、李**", which only what stands beside them tells from those of Markdown. */
export function putBackSigns(node: Nodes): void {
  if (!("children" in node)) return;
  const children = node.children as Nodes[];
  for (const child of children) putBackSigns(child);
  const textOf = (part?: Nodes) => (part?.type === "text" ? part.value : "");
  node.children = children.flatMap((child, index): Nodes[] => {
    if (child.type !== "emphasis" && child.type !== "strong") return [child];
    const [before, words, after] = [
      textOf(children[index - 1]),
      child.children.map(textOf).join(""),
      textOf(children[index + 1]),
    ];
    const isInside = child.type === "emphasis" && /[\p{L}\p{N}）)]$/u.test(before) && /^[\p{L}\p{N}（(]/u.test(after);
    if (!(isInside && areMeant(before, words, after)) && !/^[、，。；：）】》,;)]/.test(words)) return [child];
    const sign = { type: "text", value: child.type === "strong" ? "**" : "*" } as const;
    return [sign, ...child.children, { ...sign }];
  }) as typeof node.children;
}
