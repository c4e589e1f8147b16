// Finds a text in the visible content of an element, and marks it. Editors and the code viewer render their own
// content, so they provide their own search.

export interface FindOptions {
  caseSensitive: boolean;
  wholeWord: boolean;
  regex: boolean;
}

/** Null for an empty text or an invalid pattern. */
export function buildFindPattern(text: string, { caseSensitive, wholeWord, regex }: FindOptions): RegExp | null {
  if (!text) return null;
  const source = regex ? text : text.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");
  try {
    return new RegExp(wholeWord ? `\\b(?:${new RegExp(source).source})\\b` : source, caseSensitive ? "g" : "gi");
  } catch {
    return null;
  }
}

/** The position of a match in a text, and its number in the whole search. */
export interface Span {
  from: number;
  to: number;
  index: number;
}

/** The marks in a part of the page. */
export interface MarkedPart {
  /** Called for every part, even if the match is in another one. */
  activate(index: number): void;
  clear(): void;
}

export class Search {
  readonly #pattern: RegExp;
  readonly #reveals: (() => void)[] = [];
  readonly #parts: MarkedPart[] = [];
  readonly #texts = new TextMarks();

  constructor(pattern: RegExp) {
    this.#pattern = pattern;
    this.#parts.push(this.#texts);
  }

  get count(): number {
    return this.#reveals.length;
  }

  /** Finds and counts the matches in a text. `reveal` scrolls to one of them. */
  match(text: string, reveal: (index: number) => void): Span[] {
    const spans: Span[] = [];
    for (const { 0: found, index: from } of text.matchAll(this.#pattern)) {
      if (!found) continue;
      const index = this.count;
      this.#reveals.push(() => reveal(index));
      spans.push({ from, to: from + found.length, index });
    }
    return spans;
  }

  add(part: MarkedPart): void {
    this.#parts.push(part);
  }

  /** Searches a node and everything in it, including shadow trees. */
  visit(node: Node): void {
    if (node instanceof Text) {
      if (node.data.trim()) this.#texts.mark(node, this.match(node.data, this.#texts.reveal));
      return;
    }
    if (node instanceof Element) {
      if (node.matches(SKIPPED)) return;
      const ownSearch = ownSearches.get(node);
      ownSearch?.(this);
      if (ownSearch) return;
    }
    for (const child of [...node.childNodes]) this.visit(child);
    if (node instanceof Element && node.shadowRoot) this.visit(node.shadowRoot);
  }

  activate(index: number, shouldReveal: boolean): void {
    for (const part of this.#parts) part.activate(index);
    if (shouldReveal) this.#reveals[index]?.();
  }

  clear(): void {
    for (const part of this.#parts.splice(0)) part.clear();
  }
}

/** Marks aren't possible in an SVG, and a formula contains its characters twice. */
const SKIPPED = `[data-velmora-find-ignore], [data-velmora-find-match], script, style, input, textarea, select, button, svg, .katex,
  [contenteditable="true"], [data-gutter], [data-column-number], [data-line-number-content]`;

const ownSearches = new WeakMap<Element, (search: Search) => void>();

/** Registers a function that searches the element. Its content is then never changed from outside. */
export function offerOwnSearch(element: Element, search: (search: Search) => void): void {
  ownSearches.set(element, search);
}

/** Sent by an element, and bubbling, when its content has changed where a mutation observer can't see it. */
export const FIND_CONTENT_EVENT = "velmora:find-content-changed";

const searches = new WeakMap<Element, Search>();

/** Marks all matches in the root element, and removes the marks of the last search. */
export function highlightMatches(root: Element, text: string, options: FindOptions): Search | null {
  clearFindMarks(root);
  const pattern = buildFindPattern(text, options);
  if (!pattern) return null;
  const search = new Search(pattern);
  searches.set(root, search);
  search.visit(root);
  return search;
}

export function clearFindMarks(root: Element): void {
  searches.get(root)?.clear();
  searches.delete(root);
}

const LOOK = "color: inherit; border-radius: 2px; background: rgba(250, 204, 21, 0.48);";
const ACTIVE_LOOK = `${LOOK} background: rgba(249, 115, 22, 0.72); box-shadow: 0 0 0 1px rgba(249, 115, 22, 0.55);`;

export function markAttributes(index: number, isActive: boolean): Record<string, string> {
  return {
    "data-velmora-find-match": "true",
    "data-velmora-find-index": String(index),
    ...(isActive && { "data-velmora-find-active": "true" }),
    style: isActive ? ACTIVE_LOOK : LOOK,
  };
}

export function revealMark(mark: Element | null | undefined): void {
  for (let parent = mark?.closest("details"); parent; parent = parent.parentElement?.closest("details")) {
    parent.open = true;
  }
  mark?.scrollIntoView({ block: "center", inline: "nearest" });
}

/**
 * Marks matches in text nodes that may belong to React. Each text node stays in the document, but empty, and is
 * followed by the marked pieces. So React can still change or remove it.
 */
export class TextMarks implements MarkedPart {
  readonly #marks = new Map<number, HTMLElement[]>();
  readonly #undoing: (() => void)[] = [];
  #active = -1;

  mark(node: Text, spans: Span[]): void {
    if (spans.length === 0) return;
    const text = node.data;
    const pieces: ChildNode[] = [];
    let done = 0;
    for (const { from, to, index } of spans) {
      const mark = document.createElement("mark");
      mark.textContent = text.slice(from, to);
      dress(mark, index, index === this.#active);
      this.#marks.set(index, [...(this.#marks.get(index) ?? []), mark]);
      pieces.push(new Text(text.slice(done, from)), mark);
      done = to;
    }
    pieces.push(new Text(text.slice(done)));
    const fragment = new DocumentFragment();
    for (const piece of pieces) fragment.append(piece);
    node.data = "";
    node.after(fragment);
    this.#undoing.push(() => {
      for (const piece of pieces) piece.remove();
      node.data ||= text;
    });
  }

  first(index: number): HTMLElement | undefined {
    return this.#marks.get(index)?.[0];
  }

  readonly reveal = (index: number): void => revealMark(this.first(index));

  activate(index: number): void {
    for (const one of [this.#active, index]) {
      for (const mark of this.#marks.get(one) ?? []) dress(mark, one, one === index);
    }
    this.#active = index;
  }

  clear(): void {
    for (const undo of this.#undoing.splice(0)) undo();
    this.#marks.clear();
  }
}

function dress(mark: HTMLElement, index: number, isActive: boolean): void {
  mark.removeAttribute("data-velmora-find-active");
  for (const [name, value] of Object.entries(markAttributes(index, isActive))) mark.setAttribute(name, value);
}
