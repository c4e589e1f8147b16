// Models shorten a text with a line such as "……（其余内容不变）……" or "// ... existing code ...", as if the rest would stay by
// itself. Written to a file, that line takes its place.

/** Dots at the line's beginning or end, perhaps within brackets or a comment. */
const DOTS = /^[\s#/*;%<!\-()[\]{}（）【】]*(?:\.{3}|…|。{3})|(?:\.{3}|…|。{3})[\s#/*%\->()[\]{}（）【】]*$/;
/** All words of such a line. No word may consist of others here, or the search could take for ever. */
const CHINESE =
  /^(?:其余|其他|其它|剩余|剩下|余下|以下|以上|之前|之后|前面|后面|前文|后文|上文|下文|中间|此处|这里|原有|原来|现有|已有|原文|原|的|各|所有|全部|均|都|与|和|同|上|前|无|未|没有|需|第|至|到|[\d一二三四五六七八九十]|内容|部分|代码|条款|条文|条|章|节|段落|段|文字|文本|正文|函数|方法|逻辑|数据|行|项|保持|维持|不变|不动|省略|略|变化|修改|更改|改|变|动|相同|一致|照旧)+$/;
const TELLING_CHINESE =
  /不变|不动|略|照旧|相同|一致|同上|同前|同原|[未无有需][修更]?[改变动]|(?:其余|其他|其它|剩余|剩下|余下|以下|以上|之前|之后|前面|后面|中间|原有|原来|现有|已有)的?(?:所有|全部)?(?:内容|部分|代码|条|章|节|段|文|正文|函数|方法|逻辑|数据|行)/;
/** Several words with blanks between them, since "...rest," spreads a value. */
const ENGLISH =
  /^(?=.* )(?=.*\b(?:existing|rest|remaining|remainder|remains?|other|previous|original|same|unchanged|unmodified|omitted)\b)(?:(?:the|this|your|all|of|in|as|is|are|for|and|no|not|here|before|above|below|existing|rest|remaining|remainder|remains?|other|previous|original|same|unchanged|unmodified|omitted|stays?|changes?|changed|code|file|contents?|text|lines?|functions?|methods?|class|body|implementation|imports?|sections?|document|styles?|tests?|logic|brevity)(?:[ ,()]+|$))+$/;

/** Refuses a text that would put such a line in the place of what it leaves out. */
export function refuseLeftOut(before: string, after: string): void {
  if (after.length >= before.length) return;
  const known = new Set(before.split("\n").map((line) => line.trim()));
  const line = after.split("\n").find((one) => standsForText(one) && !known.has(one.trim()));
  if (line === undefined) return;
  throw new Error(
    `没有写入：“${line.trim()}”会原样写进文件，它代替的内容就没有了。只改几处请用 edit，只写要改的部分；要写整个文件，请写出全部内容。`,
  );
}

const LONGEST_LINE = 100;

export function standsForText(line: string): boolean {
  if (line.length > LONGEST_LINE || !DOTS.test(line)) return false;
  const words = line.replace(/[^\p{L}\d]/gu, "");
  if (CHINESE.test(words)) return TELLING_CHINESE.test(words);
  return ENGLISH.test(line.replace(/^[^a-z]+|[^a-z]+$/gi, "").toLowerCase());
}
