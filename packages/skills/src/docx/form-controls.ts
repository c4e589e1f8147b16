// The parts of a form that people click on, or write into in place of a hint. While the words of a paragraph are changed,
// its boxes and lists are ordinary texts, as the reader shows them. Afterwards, they have the state that the new text says.
// Those whose text is gone are removed, so that they don't stand beside the new words.
import { signText } from "@velmora/documents/word/signs.ts";
import {
  attribute,
  child,
  childElements,
  closest,
  create,
  descendants,
  type Element,
  insert,
  insertAfter,
  isElement,
  remove,
  setAttribute,
} from "@velmora/documents/xml.ts";

const TICK = /^[☑☒✓✔√☐□]/;
const ON = /^[☑☒✓✔√]/;

/** Returns functions to be called after the change. `fields` contain their marks for the beginning, the order and the end. */
export function showControls(paragraph: Element, fields: readonly { marks: Element[] }[]): (() => void)[] {
  const controls = descendants(paragraph, "w:sdt");
  return [
    ...fields.flatMap(({ marks }) => showOldControl(marks)),
    ...controls.flatMap(showBox),
    ...[...controls, closest(paragraph, "w:sdt")].flatMap((control) => (control ? watchHint(control) : [])),
  ];
}

/** Of a form in the style of Word 2003. */
function showOldControl(marks: readonly Element[]): (() => void)[] {
  const [begin] = marks;
  const data = child(begin, "w:ffData");
  const [box, list] = [child(data, "w:checkBox"), child(data, "w:ddList")];
  const shown = begin && signText(begin);
  if (!begin || shown === undefined) return [];
  const looks = childElements(begin.parentNode, "w:rPr").map((look) => look.cloneNode(true));
  const text = create(begin, "w:t", { "xml:space": "preserve" }, shown);
  const run = create(begin, "w:r", {}, ...looks, text);
  insertAfter(run, marks.at(-1)!.parentNode!);
  return [
    () => {
      const now = (run.parentNode && text.textContent) || "";
      const entries = childElements(list, "w:listEntry").map((entry) => attribute(entry, "w:val"));
      const length = box && TICK.test(now) ? 1 : list && entries.includes(now) ? now.length : 0;
      if (length === 0 && now !== shown) {
        for (const mark of marks) removeFromRun(mark);
        return;
      }
      if (now !== shown && box) {
        const state = child(box, "w:checked") ?? insert(box, create(box, "w:checked"));
        setAttribute(state, "w:val", ON.test(now) ? 1 : 0);
      } else if (now !== shown && list) {
        const state = child(list, "w:result") ?? insert(list, create(list, "w:result"), list.firstChild);
        setAttribute(state, "w:val", entries.indexOf(now));
      }
      text.textContent = now.slice(length);
      if (!run.textContent) remove(run);
    },
  ];
}

/** Of a newer form. A box that contains a whole paragraph or cell is an ordinary text for the reader, too. */
function showBox(control: Element): (() => void)[] {
  const box = child(control, "w:sdtPr", "w14:checkbox");
  const shown = box && signText(control);
  const content = child(control, "w:sdtContent");
  const run = child(content, "w:r");
  if (!box || !shown || !run) return [];
  const parts = () => childElements(run).filter((part) => !isElement(part, "w:rPr"));
  const drawn = parts();
  for (const part of drawn) remove(part);
  const text = create(run, "w:t", { "xml:space": "preserve" }, shown);
  insert(run, text);
  return [
    () => {
      const now = (run.parentNode && run.textContent) || "";
      if (!TICK.test(now)) {
        for (const part of childElements(content)) insert(control.parentNode!, part, control);
        remove(control);
        return;
      }
      text.textContent = text.textContent!.slice(1);
      if (run.textContent) insertAfter(run.cloneNode(true), control);
      for (const part of parts()) remove(part);
      const isOn = ON.test(now);
      if (isOn === ON.test(shown)) for (const part of drawn) insert(run, part);
      else {
        const state = child(box, "w14:checked") ?? insert(box, create(box, "w14:checked"), box.firstChild);
        setAttribute(state, "w14:val", isOn ? 1 : 0);
        insert(run, signOf(box, isOn));
      }
    },
  ];
}

/** Returns the character that the form's author has chosen for this state. */
function signOf(box: Element, isOn: boolean): Element {
  const state = child(box, isOn ? "w14:checkedState" : "w14:uncheckedState");
  const code = Number.parseInt(attribute(state, "w14:val") ?? (isOn ? "2612" : "2610"), 16);
  const font = attribute(state, "w14:font") ?? "";
  return /^(wingdings|webdings|symbol)/i.test(font)
    ? create(box, "w:sym", { "w:font": font, "w:char": (0xf000 + (code & 0xff)).toString(16).toUpperCase() })
    : create(box, "w:t", {}, String.fromCodePoint(code));
}

/**
 * What is written in place of a hint isn't a hint. Word would also put back the old text if that is stored elsewhere in
 * the file.
 */
function watchHint(control: Element): (() => void)[] {
  const looks = child(control, "w:sdtPr");
  const marks = [child(looks, "w:showingPlcHdr"), child(looks, "w:dataBinding")].filter((mark) => mark !== undefined);
  if (marks.length === 0) return [];
  const content = child(control, "w:sdtContent");
  const before = content?.textContent;
  return [
    () => {
      if (!content || content.textContent === before) return;
      if (child(looks, "w:showingPlcHdr"))
        for (const run of descendants(content, "w:r"))
          for (const style of childElements(child(run, "w:rPr"), "w:rStyle")) remove(style);
      for (const mark of marks) remove(mark);
      if (!content.textContent && closest(control, "w:p")) remove(control);
    },
  ];
}

/** Returns a function to be called after all changes. It tells of new words that nobody can choose from their list. */
export function watchLists(body: Element): () => string[] {
  const isAlone = (control: Element) => closest(control, "w:p")?.textContent === control.textContent;
  const lists = descendants(body, "w:sdt").flatMap((control) => {
    const list = child(control, "w:sdtPr", "w:dropDownList");
    const words = childElements(list, "w:listItem").map(
      (item) => attribute(item, "w:displayText") || attribute(item, "w:value") || "",
    );
    return words.length > 0 ? [{ control, words, before: control.textContent, wasAlone: isAlone(control) }] : [];
  });
  return () =>
    lists.flatMap(({ control, words, before, wasAlone }) => {
      const now = control.textContent!.trim();
      if (!now || control.textContent === before || words.includes(now) || !body.contains(control)) return [];
      // In a line with tabs, a new text may have come into it as a whole.
      if (isAlone(control) && !wasAlone) return [];
      const choices = words.filter(Boolean).join("、");
      return [`注意：下拉列表里没有“${now}”（能选的是 ${choices}）。改成能选的；都不合适就问用户`];
    });
}

/** Also removes the run if nothing else is in it. */
export function removeFromRun(mark: Element): void {
  const parent = mark.parentNode;
  remove(mark);
  if (isElement(parent, "w:r") && childElements(parent).every((node) => isElement(node, "w:rPr"))) remove(parent);
}
