// Many texts come in pieces: a number with some of its digits emphasised, a price with its sign, code with its colours.
// They are told as they stand on the screen.
import { raisedText } from "@velmora/shared/utils/raised-text.ts";
import { type PageNode, textValue } from "./page-tree.ts";

/** They can hold a piece of a text. */
const PASSED = new Set([
  ...["", "generic", "emphasis", "strong", "code", "mark", "time", "abbr", "superscript", "subscript", "insertion"],
  "deletion",
]);
/** Also in code, what is in them is by itself. */
const APART = /^(?:cell|gridcell|columnheader|rowheader|link|button)$/;
/** Longer code is told in several parts, which begin with a line. */
const CODE_LENGTH = 400;

interface Run {
  first: PageNode;
  last: PageNode;
  text: string;
  /** Without the signs of raised texts. */
  plain: string;
  /** The element that holds it, if it is code. */
  code: number | undefined;
  isBroken: boolean;
}

/** Gives the whole text to the node of its first piece. The others are left without one. */
export function joinTexts(roots: readonly PageNode[]): void {
  let run: Run | null = null;

  function end(): void {
    if (!run) return;
    const { first, text, plain, code } = run;
    first.name = code === undefined ? textValue(text) : tidyCode(text);
    // The name of a link or a heading is made from its texts.
    for (let at = text === plain ? null : first.parent; at; at = at.parent) {
      at.name = at.name.replace(textValue(plain), () => first.name);
    }
    run = null;
  }

  function add(node: PageNode): void {
    const text = rawText(node);
    const separator = run && findSeparator(run, node, text);
    if (run && separator !== null) {
      run.text += separator + (node.parent?.role === "superscript" ? raisedText(text) : text);
      run.plain += separator + text;
      run.first.pieces.push(node);
      Object.assign(run, { last: node, isBroken: false });
      node.name = "";
      return;
    }
    end();
    run = {
      first: node,
      last: node,
      text,
      plain: text,
      code: node.frame.facts.codeOf(node.backendNodeId),
      isBroken: false,
    };
  }

  function visit(node: PageNode): void {
    if (node.role === "linebreak" && run) run.isBroken = true;
    if (node.role === "statictext") {
      add(node);
      return;
    }
    const isCode = run?.code !== undefined && !APART.test(node.role);
    const isPassed = PASSED.has(node.role) || isCode;
    if (!isPassed) end();
    node.children.forEach(visit);
    if (!isPassed) end();
  }

  roots.forEach(visit);
  end();
}

/** Null if the text is one of its own. */
function findSeparator({ last, text, code, isBroken }: Run, next: PageNode, nextText: string): string | null {
  const { facts } = next.frame;
  const [id, nextId] = [last.backendNodeId, next.backendNodeId];
  if (last.frame !== next.frame || facts.clickTarget(id) !== facts.clickTarget(nextId)) return null;
  if (code !== undefined && code === facts.codeOf(nextId)) {
    const isSameLine = !isBroken && facts.blockOf(id) === facts.blockOf(nextId);
    if (isSameLine) return "";
    return text.length + nextText.length < CODE_LENGTH ? "\n" : null;
  }
  const isTouching = !isBroken && !/\s$/.test(text) && !/^\s/.test(nextText) && facts.isContinued(id, nextId);
  return isTouching ? "" : null;
}

function rawText({ ax: { name } }: PageNode): string {
  const text = typeof name === "string" ? name : name?.value;
  return typeof text === "string" ? text : "";
}

/** Its lines, with their indents. */
function tidyCode(text: string): string {
  return text
    .replace(/\p{Co}/gu, "")
    .replaceAll("\u00a0", " ")
    .replace(/^(?:[ \t]*\n)+|\s+$/g, "");
}
