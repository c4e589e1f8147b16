// Words of a paragraph that are more than text: citations, cross-references, the numbers of captions, and the bookmarks around
// what references point to. A new text makes ordinary words of them. Once all changes are made, they come back where the same
// words stand again, also in another paragraph that was written.
import type { WordDocument } from "@velmora/documents/word/document.ts";
import { smallTexts, withSmallSigns } from "@velmora/documents/word/signs.ts";
import {
  attribute,
  childElements,
  closest,
  create,
  type Document,
  descendants,
  type Element,
  isElement,
} from "@velmora/documents/xml.ts";
import { DRAWINGS, replaceRange, textNodes } from "../shared/rich-text.ts";
import { matchWords } from "../shared/same-words.ts";
import { listFields } from "./fields.ts";
import { removeFromRun } from "./form-controls.ts";
import {
  dropIdentity,
  markRange,
  NOTES,
  PLACE,
  type Place,
  partsBetween,
  putIn,
  textsAt,
  textsBetween,
  written,
} from "./mark-places.ts";
import { raiseTyped, SMALL_SIGN } from "./raised-numbers.ts";

/** Words in the old text of a paragraph. */
interface OldWords {
  paragraph: Element;
  /** The mark or text with which they begin. */
  first: Element;
  /** As the reader shows them. A number has its neighbours, as in "见第3章" and "Figure 1". */
  shownAs: string;
  /** As `join` returns it, like the places in it. */
  old: string;
  from: number;
  to: number;
}

interface LiveWords extends OldWords {
  /** A raised "[3]" without a field is small. Links, dates and the like come back as well, but nobody is told that they are lost. */
  kind: "reference" | "caption" | "small" | "other";
  instruction: string;
  /** What is put back. */
  copy: Element[];
  isAlive(): boolean;
}

interface Link {
  paragraph: Element;
  target: string;
  shownAs: string;
}

interface Bookmark extends OldWords {
  name: string;
  written: string;
  marks: [start: Element, end: Element];
}

/** Content controls with a citation have no order. The numbers of pages in a table of contents are no references. */
const REFERENCE = /^\s*($|ADDIN\b|CITATION\b|(NOTE)?REF\b|PAGEREF (?!\s*_Toc))/;
/** The number of a caption, and that of its chapter, as in "图 2-1". */
const CAPTION_NUMBER = /^\s*(SEQ|STYLEREF)\b/;
const LINK = /^\s*HYPERLINK\b/;
/** A reference that shows the words in a bookmark, and not the number of its paragraph or page. */
const WORDS_OF = /^\s*REF\s+"?([^"\s\\]+)(?!.*\\[rnwp])/;
const LABEL = /^([图表式章节条]|[A-Z][a-z]+)$/;
const ENGLISH_LABELS: Partial<Record<string, RegExp>> = {
  章: /^chapter$/i,
  节: /^section$/i,
  条: /^(article|clause)$/i,
  式: /^eq(uation)?$/i,
};
const NUMBER = /^[\d.,\s–-]+$/;
/** Names an equation or a source behind a word, and else begins a point of a list. */
const BRACKETED = /^\([\d.-]+\)$/;
/** So many characters beside "图 6" tell that a paragraph has become the caption, and doesn't only mention it. */
const CAPTION = 4;

const wordsOf = ({ old, from, to }: OldWords) => old.slice(from, to);
const shown = (texts: readonly Element[]) => texts.map(withSmallSigns).join("");

/** Blanks that people add or leave out. */
const BLANKS = /(?<=[\p{Script=Han}\p{P}])\s+|\s+(?=[\p{Script=Han}\p{P}])/gu;
/** "［4，6］" and "[4–6]" name the same sources as "[4,6]" and "[4-6]". */
const SIGNS = new Map(Array.from("［【］】（），、；：．–—−", (sign, index) => [sign, "[[]](),,;:.---"[index]!]));

/** Returns a text without such blanks and in the usual signs, and where these stand. */
function join(text: string): { joined: string; places: number[] } {
  const blanks = new Set(
    Array.from(text.matchAll(BLANKS)).flatMap(({ 0: { length }, index }) =>
      Array.from({ length }, (_, at) => index + at),
    ),
  );
  const places = Array.from(text.split("").keys()).filter((place) => !blanks.has(place));
  return { joined: places.map((place) => SIGNS.get(text[place]!) ?? text[place]).join(""), places };
}

/** Returns where these texts of a paragraph stand in it, without blanks around them. */
function locate(paragraph: Element, texts: readonly Element[], first = texts[0]!): OldWords {
  const all = textNodes(paragraph, "w");
  const start = shown(all.slice(0, all.indexOf(texts[0]!))).length;
  const words = shown(texts);
  const text = shown(all);
  const { joined: old, places } = join(text);
  const from = places.findIndex((place) => place >= start + words.length - words.trimStart().length);
  const to = places.findLastIndex((place) => place < start + words.trimEnd().length) + 1;
  return { paragraph, first, shownAs: nameOf(text, start, words), old, from, to };
}

const textOf = (paragraph: Element) => join(shown(textNodes(paragraph, "w")));

const isPresent = (part: Element) => closest(part, "w:body") !== undefined;

export function watchLiveWords({ file }: WordDocument) {
  const raisesNumbers = descendants(file.xml(file.main), "w:vertAlign").some((height) =>
    childElements(closest(height, "w:r"), "w:t").some((text) => withSmallSigns(text) !== text.textContent),
  );
  /** Paragraphs in which somebody has typed "²" as such. */
  const typed = new Set<Element>();
  const live: LiveWords[] = [];
  const bookmarks: Bookmark[] = [];
  /** Deleted paragraphs. Nobody will miss what was in them. */
  const deleted = new Set<Element>();
  /** What paragraphs said before their first change. A new one said nothing. */
  const olds = new Map<Element, string>();
  const links: Link[] = [];

  /** Several operations may change the same paragraph. */
  const known = new Set<Element>();
  const isNew = ({ first }: OldWords) => !known.has(first) && Boolean(known.add(first));

  /** Called before the words of a paragraph change. */
  function note(paragraph: Element, isDeleted = false): void {
    if (isDeleted) deleted.add(paragraph);
    if (!olds.has(paragraph)) {
      olds.set(paragraph, isPresent(paragraph) ? textOf(paragraph).joined : "");
      links.push(...listLinks(paragraph));
    }
    if (SMALL_SIGN.test(written(textNodes(paragraph, "w")))) typed.add(paragraph);
    live.push(...listLiveWords(paragraph).filter(isNew));
    bookmarks.push(...listBookmarks(paragraph).filter(isNew));
  }

  /** Called when a paragraph has its new words. The numbers in them are raised and lowered like the document's others. */
  function raise(paragraph: Element): void {
    if (raisesNumbers && !typed.has(paragraph)) raiseTyped(paragraph);
  }

  /**
   * Called after all changes, with the paragraphs that were written, and what finds the new number of a clause for a reference.
   * Names the references that are lost.
   */
  function settle(
    changed: ReadonlySet<Element>,
    findNumber: (instruction: string, shown: string) => string | undefined,
  ): string[] {
    const texts = new Map([...changed].filter(isPresent).map((one) => [one, textOf(one)]));
    const matches = new Map<string, number[]>();
    function match(old: string, text: string): number[] {
      const found = matches.get(old + PLACE + text) ?? matchWords(old, text);
      matches.set(old + PLACE + text, found);
      return found;
    }

    /** Looks for the words in their paragraph, or in the others: beside the same words as before, or anywhere. */
    function findPlace(words: OldWords, isOwn: boolean, isBeside: boolean, near = 0): Place | undefined {
      const length = words.to - words.from;
      for (const [paragraph, { joined: text, places }] of texts) {
        const count = (all = "") => all.split(wordsOf(words)).length;
        if ((paragraph === words.paragraph) !== isOwn || count(text) === 1) continue;
        // What another paragraph has said before is its own "5", and no reference that has moved there.
        if (!isOwn && count(text) <= count(olds.get(paragraph))) continue;
        const starts = isBeside ? findBeside(words, text, match(words.old, text), near) : findWhole(words, text);
        for (const start of starts) {
          const place = { paragraph, from: places[start]!, to: places[start + length - 1]! + 1 };
          if ("copy" in words ? isFree(place) : !isMarked(place, words)) return place;
        }
      }
      return undefined;
    }

    /** The words of a title may be others in part. Around the whole paragraph, references would show its number twice. */
    function findMost({ paragraph, old, from, to }: Bookmark): Place | undefined {
      const { joined: text, places } = texts.get(paragraph)!;
      const kept = Array.from(match(old, text).entries()).filter(([, place]) => place >= from && place < to);
      const [first, last] = [kept[0]?.[0], kept.at(-1)?.[0]];
      if (kept.length * 2 <= to - from || /\d/.test(old.slice(from, to))) return undefined;
      return { paragraph, from: places[first!]!, to: places[last!]! + 1 };
    }

    /** Whether a bookmark that had another place is there already. */
    const isMarked = ({ paragraph, from }: Place, words: OldWords) =>
      bookmarks.some((other) => {
        const all = textNodes(paragraph, "w");
        const texts = textsBetween(paragraph, other.marks);
        const start = written(all.slice(0, all.indexOf(texts[0]!))).length;
        return other.from !== words.from && shown(texts) === other.written && start === from;
      });

    function put(place: Place, { copy }: LiveWords): void {
      putWords(place, copy);
      // They may have other blanks than the new text.
      texts.set(place.paragraph, textOf(place.paragraph));
    }

    const kept = new Set<string>();
    let lost = live.filter((words) => !words.isAlive());
    for (const [isOwn, isBeside] of [
      [true, true],
      [true, false],
      [false, true],
      [false, false],
    ] as const)
      lost = lost.filter((words) => {
        if (!isOwn && !isBeside && words.kind !== "reference") return true;
        const place = findPlace(words, isOwn, isBeside, !isOwn && words.kind === "caption" ? CAPTION : 0);
        if (place) put(place, words);
        if (place) kept.add(words.shownAs);
        return !place;
      });

    const missing = bookmarks.filter((words) => {
      const { paragraph, marks } = words;
      if (marks.every(isPresent) && shown(textsBetween(paragraph, marks)) === words.written) return false;
      const place =
        findPlace(words, true, true) ??
        findPlace(words, true, false) ??
        findPlace(words, false, true, CAPTION) ??
        (texts.has(paragraph) ? (findCaption(words) ?? findMost(words)) : undefined);
      if (place) markRange(place, ...marks);
      return !place && isReferredTo(words);
    });
    lost = lost.filter((words) => {
      // In a translation, "图 2" is called "Figure 2" now, and "第二条" "Article 2".
      const target = WORDS_OF.exec(words.instruction)?.[1];
      const name = target
        ? findBookmark(words.paragraph.ownerDocument!, target)
        : findNumber(words.instruction, words.shownAs);
      const { joined: old } = join(name || "");
      const renamed = { ...words, old, from: 0, to: old.length };
      // What the old text has said isn't a new name.
      const isNew = old && !words.old.includes(old);
      const place = isNew && (findPlace(renamed, true, false) ?? findPlace(renamed, false, false));
      if (!place) return true;
      // Numbers follow by themselves.
      if (target)
        for (const [index, text] of words.copy.flatMap((part) => descendants(part, "w:t")).entries())
          text.textContent = index === 0 ? name! : "";
      put(place, words);
      return false;
    });
    const present = new Set([...texts.keys()].flatMap(listLinks).map(({ target }) => target));
    const unlinked = links.filter(
      ({ paragraph, target, shownAs }) => shownAs && !deleted.has(paragraph) && !present.has(target),
    );
    const names = (all: readonly Pick<OldWords, "shownAs">[]) =>
      [...new Set(all.map(({ shownAs }) => `“${shownAs}”`))].join("、");
    const told = lost.filter(
      (words) => /^(ref|cap)/.test(words.kind) && !deleted.has(words.paragraph) && !kept.has(words.shownAs),
    );
    return [
      ...(told.length > 0
        ? [`注意：新文字里没有引用 ${names(told)}，已去掉；要保留，从改动前的文件重做，照 read 显示的原样写进去`]
        : []),
      ...(unlinked.length > 0
        ? [`注意：新文字里没有链接 ${names(unlinked)}，网址已去掉；要保留，从改动前的文件重做，用 replace 换它的字`]
        : []),
      ...(missing.length > 0
        ? [`注意：别处还引用着 ${names(missing)}，在 Word 里更新后会出错；把它照原样写回，或改写那几处`]
        : []),
    ];
  }
  return { note, raise, settle };
}

/** Whether a reference shows the words in this bookmark. Others show the number of its paragraph or page. */
function isReferredTo({ paragraph, name }: Bookmark): boolean {
  const document = paragraph.ownerDocument!;
  const simple = descendants(document, "w:fldSimple").map((field) => attribute(field, "w:instr"));
  const orders = [...simple, ...descendants(document, "w:instrText").map(({ textContent }) => textContent)].join("");
  const [, ...references] = orders.split(/\bREF\s+"?/);
  return references.some((order) => order.split(/["\s\\]/, 1)[0] === name && !/\\[rnwp]/.test(order));
}

/** Returns the words in a bookmark. */
function findBookmark(document: Document, name: string): string | undefined {
  const start = descendants(document, "w:bookmarkStart").find((mark) => attribute(mark, "w:name") === name);
  const paragraph = start && closest(start, "w:p");
  const bookmark = paragraph && listBookmarks(paragraph).find((one) => one.name === name);
  return bookmark?.written.trim();
}

/** The label of a caption may have other words, such as "Figure 1" in place of "图 1". */
function findCaption({ paragraph, old, from, to }: OldWords): Place | undefined {
  const caption = listFields(paragraph).find(({ instruction }) => /^\s*SEQ\b/.test(instruction));
  const last = caption?.texts.findLast(({ textContent }) => textContent);
  if (!last || from > 0 || !old.slice(0, to).endsWith(written(caption!.texts).trim())) return undefined;
  const all = textNodes(paragraph, "w");
  return { paragraph, from: 0, to: written(all.slice(0, all.indexOf(last) + 1)).length };
}

function nameOf(text: string, start: number, words: string): string {
  if (!NUMBER.test(words)) return words.trim();
  const [before] = /([a-z]+|.)?.?$/i.exec(text.slice(0, start))!;
  return (before + words + text.charAt(start + words.length)).trim();
}

/** Returns where the words begin if they stand beside others that were there before, `near` of them at least. */
function findBeside(words: OldWords, text: string, places: readonly number[], near: number): number[] {
  const { from, to } = words;
  const start = places.indexOf(from);
  let [first, last] = [start, start];
  while (first > 0 && places[first - 1] === places[first]! - 1) first--;
  while (places[last + 1] === places[last]! + 1) last++;
  const isThere = start >= 0 && last - start >= to - from - 1 && last - first + 1 >= to - from + near;
  return isThere && isSameNumber(words, text, start) ? [start] : [];
}

/** Whether the words aren't a mere number, or that of the same thing: "3" in "第3章", and not in "3 个样点". */
function isSameNumber(words: OldWords, text: string, start: number): boolean {
  const { old, from, to } = words;
  if (!NUMBER.test(wordsOf(words))) return true;
  // "2-" is the number of the chapter in "表 2-1".
  const wordBefore = (part: string) => /([a-z]+|\p{L})[^\p{L}\d]*(?:\d+[.-])*$/iu.exec(part)?.[1];
  const wordAfter = (part: string) => /^[^\p{L}\d]*([a-z]+|\p{L})/iu.exec(part)?.[1];
  const [before, after] = [wordBefore(old.slice(0, from)), wordAfter(old.slice(to))];
  const [now, next] = [wordBefore(text.slice(0, start)), wordAfter(text.slice(start + to - from))];
  if (before === now && after === next) return true;
  if ([before, after].some((one) => ENGLISH_LABELS[one ?? ""]?.test(now ?? ""))) return true;
  const isLabel = (one: string | undefined, other: string | undefined) => one === other && LABEL.test(one ?? "");
  return (before === "第") === (now === "第") && (isLabel(before, now) || isLabel(after, next));
}

/** Returns where the words stand, but not as a part of longer ones. The first such number is that of a caption. */
function findWhole(words: OldWords, text: string): number[] {
  const wanted = wordsOf(words);
  const kind = "kind" in words && words.kind;
  const starts = Array.from(text.split("").keys()).filter((start) => text.startsWith(wanted, start));
  return starts.filter((start) => {
    const [before, after] = [text.slice(0, start), text.slice(start + wanted.length)];
    if (kind !== "caption" && !isSameNumber(words, text, start)) return false;
    if (BRACKETED.test(wanted) && !/\p{L}$/u.test(before) && !after.startsWith("式")) return false;
    return !(/\w$/.test(before) && /^\w/.test(wanted)) && !(/^\w/.test(after) && /\w$/.test(wanted));
  });
}

/** Whether no field has these words. */
function isFree({ paragraph, from, to }: Place): boolean {
  const taken = listFields(paragraph).flatMap(({ texts }) => texts);
  return !textsAt(paragraph, from, to).some((text) => taken.includes(text));
}

function listLiveWords(paragraph: Element): LiveWords[] {
  const all = textNodes(paragraph, "w");
  const isWhole = (texts: readonly Element[]) => shown(texts).trim() === shown(all).trim();
  // In the order of the text, each before those inside it. A link around all words keeps the new ones.
  const fields = listFields(paragraph)
    .reverse()
    .sort((one, other) => all.indexOf(one.texts[0]!) - all.indexOf(other.texts[0]!))
    .filter(({ instruction, texts }) => !/^\s*FORM/.test(instruction) && !(LINK.test(instruction) && isWhole(texts)))
    .map(({ instruction, texts, marks }) => {
      const kind = CAPTION_NUMBER.test(instruction) ? "caption" : REFERENCE.test(instruction) ? "reference" : "other";
      const parts = partsBetween(marks[0]!, marks.at(-1)!);
      return { kind, texts, marks, parts, instruction } as const;
    });
  const small = all.map(smallTexts).filter((texts) => /^[[【]/.test(shown(texts)));
  const numbers = small.map((texts) => {
    const parts = texts.map((text) => closest(text, "w:r")!);
    return { kind: "small", texts, marks: [], parts, instruction: "" } as const;
  });
  const taken = new Set<Element>();
  return [...fields, ...numbers].flatMap(({ kind, texts: given, marks, parts, instruction }) => {
    const texts = all.filter((text) => given.includes(text));
    if (!shown(texts).trim() || taken.has(texts[0]!)) return [];
    for (const text of texts) taken.add(text);
    const before = written(texts);
    // Only a content control can have other words and still be there.
    const isAlive = () =>
      [...marks, ...texts].every(isPresent) && (isElement(marks[0], "w:sdt") || written(texts) === before);
    const copy = copyParts(parts, texts);
    return [{ ...locate(paragraph, texts, marks[0]), kind, instruction, copy, isAlive }];
  });
}

const listLinks = (paragraph: Element): Link[] =>
  descendants(paragraph, "w:hyperlink").map((link) => ({
    paragraph,
    target: `${attribute(link, "r:id")} ${attribute(link, "w:anchor")}`,
    shownAs: link.textContent!.trim(),
  }));

/** Without notes and formulas, whose place the new text tells, and without other words in the same parts. */
function copyParts(parts: readonly Element[], texts: readonly Element[]): Element[] {
  const holder = create(parts[0]!, "w:p", {}, ...parts.map((part) => part.cloneNode(true)));
  const copies = descendants(holder, "w:t");
  for (const [index, text] of parts.flatMap((part) => descendants(part, "w:t")).entries())
    if (!texts.includes(text)) removeFromRun(copies[index]!);
  for (const name of [...NOTES, ...DRAWINGS, "m:oMath"] as const) descendants(holder, name).forEach(removeFromRun);
  // The new text has its own tabs and lines around the words.
  const inside = Array.from(holder.getElementsByTagName("*"));
  const [first, last] = [descendants(holder, "w:t")[0]!, descendants(holder, "w:t").at(-1)!].map((text) =>
    inside.indexOf(text),
  );
  for (const [index, part] of inside.entries())
    if (/^(tab|br|cr)$/.test(part.localName!) && (index < first! || index > last!)) removeFromRun(part);
  dropIdentity(holder);
  return childElements(holder);
}

function putWords({ paragraph, from, to }: Place, copy: Element[]): void {
  const text = written(textNodes(paragraph, "w"));
  const inside = copy.flatMap((part) => descendants(part, "w:t"));
  const [first, last] = [inside[0]!, inside.at(-1)!];
  // A blank that belongs to the words isn't doubled.
  const isBlank = [/^\s/.test(first.textContent!), /\s$/.test(last.textContent!)];
  const start = isBlank[0] && /\s/.test(text[from - 1] ?? "") ? from - 1 : from;
  const end = isBlank[1] && /\s/.test(text[to] ?? "") ? to + 1 : to;
  if (start === from) first.textContent = first.textContent!.trimStart();
  if (end === to) last.textContent = last.textContent!.trimEnd();
  replaceRange(textNodes(paragraph, "w"), start, end, PLACE);
  putIn(paragraph, PLACE, ...copy);
}

function listBookmarks(paragraph: Element): Bookmark[] {
  const all = textNodes(paragraph, "w");
  return descendants(paragraph, "w:bookmarkStart").flatMap((start) => {
    const id = attribute(start, "w:id");
    const end = descendants(paragraph, "w:bookmarkEnd").find((mark) => attribute(mark, "w:id") === id);
    const texts = end ? textsBetween(paragraph, [start, end]) : [];
    // One around the whole paragraph stays there.
    if (!end || !shown(texts).trim() || texts.length === all.length) return [];
    const name = attribute(start, "w:name") ?? "";
    return [{ ...locate(paragraph, texts, start), name, written: shown(texts), marks: [start, end] }];
  });
}
