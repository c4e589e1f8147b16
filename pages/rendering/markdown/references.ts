// The address of a link may be defined elsewhere in the text: "[1]: https://…". Each block is rendered separately, so
// it gets the definitions that it needs.
import { findCode } from "./markdown-blocks.ts";
import { hideSigns } from "./plain-signs.ts";

const DEFINITION =
  /^ {0,3}\[([^\]^][^\]]*)\]:[ \t]*(?:<[^>]*>|[^\s<]\S*)(?:[ \t]+(?:"[^"]*"|'[^']*'|\([^)]*\)))?[ \t]*$/;
/** A definition can't follow a line of a paragraph, only an empty line or a heading. */
const MAY_STAND_BELOW = /^(?:[ \t]*|#{1,6}[ \t].*)$/;

/** Returns all definitions in a text. If a name is defined several times, the first one counts. */
export function readDefinitions(text: string): string {
  if (!text.includes("]:")) return "";
  const found: string[] = [];
  let done = 0;
  const read = (prose: string) => {
    let mayBegin = true;
    for (const line of prose.split("\n")) {
      const begins: boolean = mayBegin && DEFINITION.test(line);
      if (begins) found.push(line);
      mayBegin = begins || MAY_STAND_BELOW.test(line);
    }
  };
  for (let code = findCode(text, 0); code; code = findCode(text, done)) {
    read(text.slice(done, code.start));
    done = code.start + code.text.length;
  }
  read(text.slice(done));
  return found.join("\n");
}

/** Returns the definitions that this piece of the text needs. */
export function definitionsFor(piece: string, definitions: string): string {
  if (!definitions || !piece.includes("[")) return "";
  const lowerCase = piece.toLowerCase();
  const isUsed = (line: string) => lowerCase.includes(`[${DEFINITION.exec(line)![1]!.toLowerCase()}]`);
  return definitions.split("\n").filter(isUsed).join("\n");
}

/** Also finds definitions within lists and quotes. */
const BEGINNING =
  /^((?:[ \t]*(?:>|(?:[-*+]|\d{1,9}[.)])(?=[ \t])))*[ \t]*)\[([^\]^\n][^\]\n]*)\]:\s*(<[^>\n]*>|\S+)(?:\s+(?:"[^"]*"|'[^']*'|\([^)]*\)))?[ \t]*$/gm;
const REFERENCE = /\[([^[\]\n]+)\](\[\])?/g;
const ADDRESS = /^(?:[</#]|\.\.?\/|mailto:|[\w+.-]+:\/\/|[^\s/]+(?:\/|\.\w))/;
/** "[//]: # (…)" is a comment. */
const COMMENT = /^(?:#|<>)$/;

const NOTE_BEGINNING = /^((?: {0,3}>)* {0,3})(\[\^[^\]\s]+\]):/gm;

/** Markdown leaves out a footnote that nothing refers to. This makes it a paragraph of its own. */
export function keepUnusedNotes(text: string): string {
  if (!text.includes("[^")) return text;
  const others = text.replace(NOTE_BEGINNING, "").toLowerCase();
  return text.replace(NOTE_BEGINNING, (all, marks: string, name: string) =>
    others.includes(name.toLowerCase()) ? all : `${marks}\n${marks}${hideSigns(name, /^\[/)}:`,
  );
}

/**
 * Text such as "[ERROR]: ECONNREFUSED" looks like the definition of a link. This makes sure that it is shown. With
 * `showsUnused`, all definitions that no link uses are shown too.
 */
export function keepPlainDefinitions(text: string, showsUnused = false): string {
  if (!text.includes("]:")) return text;
  const nameOf = (label: string) => label.trim().replace(/\s+/g, " ").toLowerCase();
  /** For each name that is referred to: whether the reference can only be a link. */
  const references = new Map<string, boolean>();
  const others = text.replace(BEGINNING, "");
  for (const { 1: label, 2: brackets, index } of others.matchAll(REFERENCE)) {
    const name = nameOf(label!);
    references.set(name, references.get(name) || Boolean(brackets) || others[index - 1] === "]");
  }
  let belowText = -1;
  return text.replace(BEGINNING, (piece, marks: string, label: string, address: string, at: number) => {
    const isSure = references.get(nameOf(label));
    const isText = isSure === undefined ? showsUnused && !COMMENT.test(address) : !isSure && !ADDRESS.test(address);
    // Directly below a line of text, it would be no definition any more.
    if (!isText) return at === belowText && !/[^>\s]/.test(marks) ? `${marks.trimEnd()}\n${piece}` : piece;
    belowText = at + piece.length + 1;
    return marks + hideSigns(piece.slice(marks.length), /^\[/);
  });
}
