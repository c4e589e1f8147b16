// Keeps an edited block's original text except for the edited part.
import type { Node } from "@tiptap/pm/model";
import { carryOver } from "./carry-over.ts";
import { createDocument, readSource, type SourceBlock, type SourceText } from "./source-text.ts";

/** For each changed block of the source, the function that applies edits to its text. */
const changers = new WeakMap<SourceBlock, ReturnType<typeof carryOver>>();

/** Longer blocks would delay typing. */
const MAX_KEPT_LENGTH = 50_000;

/** Writes the block that stands in place of `replaced`. Its text is written anew if keeping it would change its meaning. */
export function keepUnchanged(
  block: Node,
  replaced: SourceBlock | undefined,
  write: (block: Node) => string,
  references: SourceText["references"],
): string {
  const whole = write(block);
  const [before] = replaced?.nodes ?? [];
  if (!before || whole.length > MAX_KEPT_LENGTH) return whole;
  if (!changers.has(replaced!)) changers.set(replaced!, carryOver(replaced!.text, write(before)));
  const texts = changers.get(replaced!)!(whole);
  if (texts[0] === whole) return whole;
  const read = (markdown: string) => readSource(block.type.schema, markdown, references).doc;
  // Not all that a text says can be written anew, for instance how the scratch pad's columns are aligned.
  const edited = createDocument(block.type.schema, [block]);
  let rewritten: Node | undefined;
  const isMeant = (doc: Node) => {
    if (doc.eq(edited)) return true;
    rewritten ??= read(whole);
    return doc.eq(rewritten);
  };
  return texts.find((text) => isMeant(read(text))) ?? whole;
}
