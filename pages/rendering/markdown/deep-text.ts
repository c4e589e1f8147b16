// Recognises text that would block the parser: quotes and lists that are nested hundreds of times, or lines with
// thousands of brackets and asterisks, such as code that isn't marked as code.
import { findCode } from "./markdown-blocks.ts";

const MARKER = "(?:>|[-+*](?=\\s)|\\d{1,9}[.)](?=\\s))";
const DEEP_LINE = new RegExp(
  `^(?:[ \\t]*${MARKER}){100}|^[ \\t]{200,}${MARKER}|^(?:[^\\n*_[\\]~\`]*[*_[\\]~\`]){3000}`,
  "m",
);

export function isTooDeep(text: string): boolean {
  if (!DEEP_LINE.test(text)) return false;
  // Inside code blocks, such lines are harmless.
  let done = 0;
  for (let code = findCode(text, 0); code; code = findCode(text, done)) {
    if (DEEP_LINE.test(text.slice(done, code.start))) return true;
    done = code.start + code.text.length;
  }
  return DEEP_LINE.test(text.slice(done));
}
