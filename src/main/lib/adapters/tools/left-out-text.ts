// Models shorten a text with a line such as "……（其余内容不变）……" or "// ... existing code ...", as if the rest would stay by
// itself. Written to a file, that line takes its place.
import { DATA_LEFT_OUT } from "../../files/notebook-text.ts";

const DOTS = String.raw`(?:\.{3,}|…+|。{3,})`;
/** Of comments, brackets and Markdown. */
const AROUND = String.raw`[\s#/*;%<!>\-()[\]{}（）【】]*`;
const BEFORE = new RegExp(`^${AROUND}${DOTS}`);
const BEHIND = new RegExp(`${DOTS}${AROUND}$`);
/** "...rest" spreads a value, so a blank or a Chinese sign must follow. */
const IN_COMMENT = new RegExp(
  String.raw`^\s*(?:[#;%([{（【]|//|/\*|--|<!--)${AROUND}${DOTS}[\s(（\p{Script=Han}]`,
  "u",
);

const OTHER_TEXT =
  "(?:其余|其他|其它|剩余|剩下|余下|以下|以上|后续|之前|之后|前面|后面|中间|此处|这里|原有|原来|现有|已有)";
const STAYS =
  "(?:不变|不动|[未无][修变更]?[改动]|省略|从略|照旧|原样|同上|同前|[同见]原文|[与和同跟][原上前之以].*(?:相同|一致))";
const TELLING = new RegExp(
  String.raw`${STAYS}$|省略|^略$|${OTHER_TEXT}的?(?:所有|全部)?(?:内容|部分|代码|条款|章节|段落|正文|文字|函数|方法|逻辑|数据)|\b(?:existing|rest|remaining|remainder|unchanged|unmodified|omitted|same as|other (?:code|methods?|functions?|imports?|sections?))\b`,
  "i",
);
/** Enough also if there are dots on one side only, as after many sentences. */
const CLEAR = new RegExp(`^${OTHER_TEXT}.*${STAYS}$`);

/** Refuses a text that would put such a line in the place of what it leaves out. */
export function refuseLeftOut(before: string, after: string): void {
  if (after.length >= before.length && !after.includes(DATA_LEFT_OUT)) return;
  const known = new Set(before.split("\n").map((line) => line.trim()));
  const line = after
    .split("\n")
    .find((one) => (one.includes(DATA_LEFT_OUT) || standsForText(one)) && !known.has(one.trim()));
  if (line === undefined) return;
  throw new Error(
    `没有写入：“${line.trim()}”会原样写进文件，它代替的内容就没有了。只改几处请用 edit，只写要改的部分；要写整个文件，请写出全部内容。`,
  );
}

const LONGEST_LINE = 100;

export function standsForText(line: string): boolean {
  const [isBefore, isBehind] = [BEFORE.test(line), BEHIND.test(line)];
  if (line.length > LONGEST_LINE || !(isBefore || isBehind)) return false;
  const words = line.replace(/^[^\p{L}\d]+|[^\p{L}\d]+$/gu, "");
  return (isBefore && isBehind) || IN_COMMENT.test(line) ? TELLING.test(words) : CLEAR.test(words);
}
