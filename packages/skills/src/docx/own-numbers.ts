// Word numbers many paragraphs by itself, and the reader shows these numbers. Whoever writes such a paragraph anew may write
// its number along, and then it would stand there twice.
import { paragraphStyle, type WordDocument } from "@velmora/documents/word/document.ts";
import { countLists } from "@velmora/documents/word/list-numbers.ts";
import { findListEntries } from "@velmora/documents/word/numbering.ts";
import { descendants, type Element, isElement } from "@velmora/documents/xml.ts";
import { textNodes } from "../shared/rich-text.ts";
import { numberParagraphs, paragraphsOf } from "./references.ts";

/** What makes a number a part of a sentence: "第五条所述", "（二）、（三）项". */
const GOES_ON = /^(所|规定|约定|的|第|至|到|和|及|或|与|中|之|项|款|、|（|\()/;
/** Such as in "3 个工作日内", "3 km", "3.3 V 电源" or "3 May 2026". Otherwise, a clause in English begins with a capital letter. */
const MEASURE =
  /^(个|天|年|月|日|元|万|亿|千|百|人|名|位|次|份|台|件|套|张|米|小时|分钟|周|倍|[%％‰℃a-z]|[KMGT]B\b|[KMG]?(Hz|Pa|[VAWN])\b(?! [A-Za-z])|[A-Z][a-z]+ \d{4}\b)/;

/** How much of the text is the number that Word writes before it, with the space behind it. */
export function ownNumberIn(text: string, number: string): number {
  if (number === "-") return /^([-*](?:[ \t\u3000]|$)|[•·●▪■◆])[ \t\u3000]*/.exec(text)?.[0].length ?? 0;
  if (!number || !text.startsWith(number)) return 0;
  const [space = "", rest = ""] = /^([ \t\u3000]*)([\s\S]*)$/.exec(text.slice(number.length))!.slice(1);
  const isNumber =
    rest === "" ||
    (/[.．]$/.test(number) && !/^\d/.test(space + rest)) ||
    (/[、,，:：]$/.test(number) && !/^第/.test(rest)) ||
    (/[)）]$|^第.+\D$/.test(number) && (space !== "" || !GOES_ON.test(rest))) ||
    (space !== "" && !MEASURE.test(rest));
  return isNumber ? number.length + space.length : 0;
}

/** Numbers as they stand before clauses, and not before quantities or in dates. */
const CLAUSE_NUMBER =
  /^(第[一二三四五六七八九十百\d]+[章节条款](?=[ \t\u3000])|[（(][一二三四五六七八九十\d]{1,3}[)）]|[一二三四五六七八九十]{1,3}、|\d{1,2}(\.\d{1,2})+(?=[ \t\u3000])|\d{1,2}[.、．](?!\d))[ \t\u3000]*/;

/** "Chapter 1 Introduction", "Part One: Scope", "II. Scope" and "1 Introduction", but not "I. Newton" and "12 May 2026". */
const ENGLISH_NUMBER =
  /^((Chapter|Part|Section|Article|Clause|Step|Appendix|Annex) (\d{1,2}(\.\d{1,2})*|One|Two|Three|Four|Five|Six|Seven|Eight|Nine|Ten|[IVX]+)[.:]?(?=$|\s+[A-Z])|[IVX]{2,4}\.(?=\s+[A-Z])|\d{1,2}(?=\s+[A-Z][a-z]+\b(?! \d)))\s*/;

/** The beginning of a text that has a number although Word writes another one before it. */
function doubledStart(text: string, number: string): string[] {
  const [own = ""] = CLAUSE_NUMBER.exec(text) ?? ENGLISH_NUMBER.exec(text) ?? [];
  const rest = text.slice(own.length);
  // "2.0 版" and "5.1 假期" are clauses only among such clauses.
  const isText = /^\d+\.\d/.test(own) && !/\d\.\d/.test(number);
  if (!own || !number || number === "-" || isText || MEASURE.test(rest)) return [];
  return [`${number} ${own}${rest.slice(0, 6)}${rest.length > 6 ? "…" : ""}`];
}

/** Called before the changes. What it returns is called after them. */
export function watchNumbers(document: WordDocument) {
  const old = paragraphsOf(document);
  const before = numberParagraphs(document, old);

  /** The numbers of the written paragraphs, as if nothing had been added but the new blocks behind one old block. */
  function prepareNumbersBehind(written: ReadonlySet<Element>) {
    const findEntry = findListEntries(document.file, document.findStyle);
    const entriesOf = (paragraphs: readonly Element[]) =>
      paragraphs.flatMap((paragraph) => {
        const entry = findEntry(paragraph, paragraphStyle(document, paragraph));
        return entry ? [{ paragraph, entry }] : [];
      });
    const places = new Map(old.map((paragraph, index) => [paragraph, index]));
    const entries = old.map((paragraph) => entriesOf([paragraph]));
    return ([anchor, added]: [Element | undefined, readonly Element[]]): Map<Element, string> => {
      const last = anchor && paragraphsIn(anchor).findLast((paragraph) => places.has(paragraph));
      const place = last ? places.get(last)! + 1 : 0;
      const count = countLists();
      const numbers = new Map<Element, string>();
      for (const { paragraph, entry } of entries.toSpliced(place, 0, entriesOf(added.flatMap(paragraphsIn))).flat()) {
        const number = count(...entry);
        if (written.has(paragraph)) numbers.set(paragraph, number);
      }
      return numbers;
    };
  }

  /**
   * `added` are the new blocks behind each old one. Returns the numbers that were left out of the written paragraphs, and
   * the beginnings of those that have another number than Word's.
   */
  return (written: ReadonlySet<Element>, added: ReadonlyMap<Element | undefined, readonly Element[]>) => {
    const doubled: string[] = [];
    const after = numberParagraphs(document, paragraphsOf(document));
    const alone = [...added].map(prepareNumbersBehind(written));
    const dropped = [...written].flatMap((paragraph) => {
      if (!after.has(paragraph)) return [];
      const text = textNodes(paragraph, "w")
        .map((node) => node.textContent)
        .join("");
      const numbers = [before, after, ...alone].map((list) => list.get(paragraph) ?? "");
      const length = Math.max(...numbers.map((number) => ownNumberIn(text, number)));
      doubled.push(...doubledStart(text.slice(length), after.get(paragraph) ?? ""));
      if (length === 0) return [];
      cutStart(paragraph, length);
      return [text.slice(0, length).trim()];
    });
    return { dropped, doubled };
  };
}

const paragraphsIn = (block: Element) => (isElement(block, "w:p") ? [block] : descendants(block, "w:p"));

function cutStart(paragraph: Element, length: number): void {
  let rest = length;
  for (const node of textNodes(paragraph, "w")) {
    const text = node.textContent ?? "";
    node.textContent = text.slice(rest);
    rest = Math.max(0, rest - text.length);
  }
}
