// Links may take their address from another place of the text: "[1]: https://…". What is drawn by itself gets the lines
// that it needs.
import { findCode } from "./markdown-blocks.ts";
import { hideSigns } from "./plain-signs.ts";

const DEFINITION =
  /^ {0,3}\[([^\]^][^\]]*)\]:[ \t]*(?:<[^>]*>|[^\s<]\S*)(?:[ \t]+(?:"[^"]*"|'[^']*'|\([^)]*\)))?[ \t]*$/;
/** A line of a paragraph can't be followed by one. */
const MAY_STAND_BELOW = /^(?:[ \t]*|#{1,6}[ \t].*)$/;

/** All such lines of a text, the first of each name. */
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

/** Those that this piece of the text refers to. */
export function definitionsFor(piece: string, definitions: string): string {
  if (!definitions || !piece.includes("[")) return "";
  const lowerCase = piece.toLowerCase();
  const isUsed = (line: string) => lowerCase.includes(`[${DEFINITION.exec(line)![1]!.toLowerCase()}]`);
  return definitions.split("\n").filter(isUsed).join("\n");
}

/** Also within lists and quotes. */
const BEGINNING =
  /^((?:[ \t]*(?:>|(?:[-*+]|\d{1,9}[.)])(?=[ \t])))*[ \t]*)\[([^\]^\n][^\]\n]*)\]:\s*(<[^>\n]*>|\S+)(?:\s+(?:"[^"]*"|'[^']*'|\([^)]*\)))?[ \t]*$/gm;
const REFERENCE = /\[([^[\]\n]+)\](\[\])?/g;
const ADDRESS = /^(?:[</#]|\.\.?\/|mailto:|[\w+.-]+:\/\/|[^\s/]+(?:\/|\.\w))/;
/** "[//]: # (…)" is a comment. */
const COMMENT = /^(?:#|<>)$/;

/**
 * "[ERROR]: ECONNREFUSED" looks like the address of a link, but is none. With `showsUnused`, an address that no link
 * takes is text as well.
 */
export function keepPlainDefinitions(text: string, showsUnused = false): string {
  if (!text.includes("]:")) return text;
  const nameOf = (label: string) => label.trim().replace(/\s+/g, " ").toLowerCase();
  /** By their names, whether they can be nothing but links. */
  const references = new Map<string, boolean>();
  const others = text.replace(BEGINNING, "");
  for (const { 1: label, 2: brackets, index } of others.matchAll(REFERENCE)) {
    const name = nameOf(label!);
    references.set(name, references.get(name) || Boolean(brackets) || others[index - 1] === "]");
  }
  return text.replace(BEGINNING, (piece, marks: string, label: string, address: string) => {
    const isSure = references.get(nameOf(label));
    const isText = isSure === undefined ? showsUnused && !COMMENT.test(address) : !isSure && !ADDRESS.test(address);
    return isText ? marks + hideSigns(piece.slice(marks.length), /^\[/) : piece;
  });
}
