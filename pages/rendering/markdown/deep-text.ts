// Text that the parser can't read in any time: quotes and lists within each other by the hundred, or thousands of
// opened brackets and asterisks in one line, as in code that nobody has marked as such.
import { findCode } from "./markdown-blocks.ts";

const MARKER = "(?:>|[-+*](?=\\s)|\\d{1,9}[.)](?=\\s))";
const DEEP_LINE = new RegExp(
  `^(?:[ \\t]*${MARKER}){100}|^[ \\t]{200,}${MARKER}|^(?:[^\\n*_[\\]~\`]*[*_[\\]~\`]){3000}`,
  "m",
);

export function isTooDeep(text: string): boolean {
  if (!DEEP_LINE.test(text)) return false;
  // In code, such lines are nothing special.
  let done = 0;
  for (let code = findCode(text, 0); code; code = findCode(text, done)) {
    if (DEEP_LINE.test(text.slice(done, code.start))) return true;
    done = code.start + code.text.length;
  }
  return DEEP_LINE.test(text.slice(done));
}
