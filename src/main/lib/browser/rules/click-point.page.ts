// Finds the point at which a click reaches an element. The function's text is sent to the page, so it must not use
// anything outside itself except for types.

import type { Point, PointReply, PointWish } from "./script-inputs.ts";

type Piece = Pick<DOMRect, "left" | "top" | "right" | "bottom">;

/** To be called on a node. */
export async function findClickPoint(
  this: Node,
  { scrollTo, isAnyPart, isAround, isDrop, isAtOnce, within }: PointWish,
): Promise<PointReply> {
  const STEADY = { pauseMs: 30, limitMs: 600 };
  const SHARES = [0, 0.25, 0.5, 0.75, 1];
  const STAND_IN = { minSize: 4, maxHeight: 80 };
  const DAYS = 28;
  const FIELDS = "input, select, textarea, [contenteditable]";
  const FIELD_ROLES = /^(?:checkbox|radio|switch|combobox|listbox|textbox|searchbox|spinbutton|slider)$/;
  const CONTROLS = "a[href], area, button, summary, [tabindex='0']";
  const CONTROL_ROLES = /^(?:button|link|tab|option|menuitem\w*|treeitem)$/;
  const HANDS = ["pointer", "grab", "grabbing", "move"];
  const DISABLED = ":disabled, [aria-disabled='true'], [aria-busy='true'], [inert]";
  const DISABLED_CLASS = /(?:^|[\s_-])(?:disabled|loading)(?:\s|$)/;
  const WORDS = /[\p{L}\p{N}]/u;
  /** What a click meets. */
  const [ELSE, OTHER_CONTROL, ICON, ELEMENT] = [0, 1, 2, 3];

  const element = this instanceof Element ? this : this.parentElement;
  if (!element) return { obstacle: "hidden" };

  const roleOf = (node: Element) => node.getAttribute("role") ?? "";
  const isTreeItem = (node: Element) => roleOf(node) === "treeitem";
  const isField = (node: Element) => node.matches(FIELDS) || FIELD_ROLES.test(roleOf(node));
  const isControl = (node: Element) =>
    isField(node) ||
    CONTROL_ROLES.test(roleOf(node)) ||
    (node.matches(CONTROLS) && !/^(?:none|presentation)$/.test(roleOf(node)));
  /** As it is drawn, which leads out of shadow roots. */
  const around = (node: Element): Element | null =>
    node.assignedSlot ?? node.parentElement ?? (node.getRootNode() as Partial<ShadowRoot>).host ?? null;
  const innerOf = (node: Node) => [...((node as Element).shadowRoot ?? node).childNodes];

  // --- Where something is drawn ---

  function boxesOf(node: Node): DOMRect[] {
    if (node instanceof Element) return [...node.getClientRects()];
    const range = document.createRange();
    range.selectNodeContents(node);
    return [...range.getClientRects()];
  }

  const isDrawn = (node: Node): boolean => boxesOf(node).length > 0 || innerOf(node).some(isDrawn);

  /** What can be seen of each line. A link may have no size itself, but hold something that lies elsewhere. */
  function piecesOf(node: Node): Piece[] {
    const pieces = boxesOf(node)
      .map((box) => cutOff(box, node))
      .filter(({ left, top, right, bottom }) => right - left >= 1 && bottom - top >= 1);
    return pieces.length > 0 ? pieces : innerOf(node).flatMap(piecesOf);
  }

  /** Those of the words of a tree's item, without the items below it. */
  function wordsOf(node: Node): Piece[] {
    if (node instanceof Text) return WORDS.test(node.data) ? piecesOf(node) : [];
    return innerOf(node).flatMap((inner) => (inner instanceof Element && isTreeItem(inner) ? [] : wordsOf(inner)));
  }

  function cutOff({ left, top, right, bottom }: Piece, node: Node): Piece {
    const piece = { left, top, right, bottom };
    function limit(box: Piece): void {
      piece.left = Math.max(piece.left, box.left);
      piece.top = Math.max(piece.top, box.top);
      piece.right = Math.min(piece.right, box.right);
      piece.bottom = Math.min(piece.bottom, box.bottom);
    }
    limit({ left: 0, top: 0, right: innerWidth, bottom: innerHeight });
    let position = "static";
    for (let at = node instanceof Element ? node : node.parentElement; at; at = around(at)) {
      const style = getComputedStyle(at);
      // What is placed by a box further out isn't cut off by those in between.
      const isPassed = position === "fixed" || (position === "absolute" && style.position === "static");
      if (isPassed && style.transform === "none") continue;
      // The page's own boxes give their `overflow` to the window.
      const hasBox = !/^(?:inline|contents)$/.test(style.display);
      const cuts = style.overflow !== "visible" && hasBox && !/^(?:html|body)$/.test(at.localName);
      if (cuts && at !== node) limit(at.getBoundingClientRect());
      position = style.position;
    }
    return piece;
  }

  /** Some things never stop. */
  async function standStill(node: Node): Promise<void> {
    const place = () =>
      boxesOf(node)
        .map(({ x, y, width, height }) => [x, y, width, height].join())
        .join(" ");
    const end = performance.now() + STEADY.limitMs;
    let last: string;
    do {
      last = place();
      await new Promise((resolve) => setTimeout(resolve, STEADY.pauseMs));
    } while (place() !== last && performance.now() < end);
  }

  // --- What a click meets there ---

  /** The closed ones around the element, too. */
  const roots = new Map<Element, ShadowRoot>();
  for (let root = element.getRootNode(); root instanceof ShadowRoot; root = root.host.getRootNode()) {
    roots.set(root.host, root);
  }

  function hitAt({ x, y }: Point): Element | null {
    let hit = document.elementFromPoint(x, y);
    while (hit) {
      const inner = (hit.shadowRoot ?? roots.get(hit))?.elementFromPoint(x, y);
      if (!inner || inner === hit) break;
      hit = inner;
    }
    return hit;
  }

  const middleOf = ({ left, top, right, bottom }: Piece): Point => ({ x: (left + right) / 2, y: (top + bottom) / 2 });

  function judge(hit: Element | null, goal: Element): number {
    const text = goal.textContent?.trim() ?? "";
    // The cross that closes a tab is often a mere icon.
    const isIcon = hit !== goal && WORDS.test(text) && !WORDS.test(hit?.textContent ?? "");
    let worth = isIcon ? ICON : ELEMENT;
    for (let at = hit; at; at = around(at)) {
      if (at === goal) return worth;
      // A tab can be filled by a link that is all of it.
      if (isControl(at) && at.textContent?.trim() !== text) worth = OTHER_CONTROL;
    }
    return ELSE;
  }

  function choose(pieces: readonly Piece[], goal: Element, least = ICON): Point | null {
    const areaOf = ({ left, top, right, bottom }: Piece) => (right - left) * (bottom - top);
    // Rings and slices are hollow in the middle.
    const places = [[0.5, 0.5], ...SHARES.flatMap((down) => SHARES.map((across) => [across, down]))];
    let [best, bestWorth]: [Point | null, number] = [null, least - 1];
    for (const { left, top, right, bottom } of pieces.toSorted((one, other) => areaOf(other) - areaOf(one))) {
      for (const [across = 0, down = 0] of places) {
        const point = { x: left + 0.5 + across * (right - left - 1), y: top + 0.5 + down * (bottom - top - 1) };
        const worth = judge(hitAt(point), goal);
        if (worth > bestWorth) [best, bestWorth] = [point, worth];
        if (worth === ELEMENT) return point;
      }
    }
    return best;
  }

  /** Many pages hide the real field and draw their own, or lay the text of a choice above it. */
  function chooseStandIn(node: Element, own: readonly Piece[]): Point | null {
    for (const label of (node as HTMLInputElement).labels ?? []) {
      const point = choose(piecesOf(label), label);
      if (point) return point;
    }
    const isLarge = ({ left, top, right, bottom }: Piece) => Math.min(right - left, bottom - top) >= STAND_IN.minSize;
    // A real one that only has to be scrolled to gets the click itself.
    if (!scrollTo && own.length === 0 && boxesOf(node).some(isLarge)) return null;
    const isOther = (inner: Element) => !node.contains(inner) && isControl(inner) && inner.checkVisibility();
    // Then the box around it gets the clicks, whatever else is in it.
    const isBehind = own.some((piece) => isLarge(piece) && hitAt(middleOf(piece))?.contains(node));
    for (let box = around(node); box; box = around(box)) {
      const isTall = box.getBoundingClientRect().height >= STAND_IN.maxHeight;
      if (isTall || (!isBehind && [...box.querySelectorAll("*")].some(isOther))) return null;
      const point = choose(own.some(isLarge) ? own : piecesOf(box), box);
      if (point) return point;
    }
    return null;
  }

  /** Boards let a whole card take the clicks on the texts in it. Without the hands, it may be what closes a form. */
  function isTakenAround(hit: Element | null): boolean {
    for (let at = element; at; at = around(at)) {
      const isDisabled = at.closest(DISABLED) || DISABLED_CLASS.test(at.getAttribute("class") ?? "");
      if ((isDisabled || !HANDS.includes(getComputedStyle(at).cursor)) && !isDrop) return false;
      if (at === hit) return true;
      if ((isField(at) || isControl(at)) && !isDrop) return false;
    }
    return false;
  }

  // --- Why there is no such point ---

  function describeCover(hit: Element): PointReply {
    let popup: Element | null = hit;
    while (popup && !/absolute|fixed/.test(getComputedStyle(popup).position)) popup = popup.parentElement;
    const cover = hit.closest("[role=dialog], [role=alertdialog], dialog") ?? hit;
    // biome-ignore lint/performance/useDomNodeTextContent: what a person sees is meant.
    const text = cover.getAttribute("aria-label") || (cover as HTMLElement).innerText || "";
    const cells = popup?.contains(document.activeElement) ? [] : [...(popup?.querySelectorAll(":not(:has(*))") ?? [])];
    const days = new Set(
      cells.map(({ textContent }) => textContent?.trim() ?? "").filter((day) => /^\d{1,2}$/.test(day)),
    );
    const name = text.replace(/\s+/g, " ").trim().slice(0, 40) || cover.localName;
    return { obstacle: "covered", cover: name, isCalendar: days.size >= DAYS };
  }

  function explain({ x, y }: Point): PointReply {
    const hit = hitAt({ x, y });
    if (!hit) return { obstacle: "outside" };
    return hit.contains(element) ? { obstacle: "inert" } : describeCover(hit);
  }

  if (scrollTo) element.scrollIntoView({ block: scrollTo, inline: scrollTo, behavior: "instant" });
  if (!isAtOnce) await standStill(this);
  if (within) {
    const frame = element as HTMLElement;
    const { x, y, width } = frame.getBoundingClientRect();
    const { paddingLeft, paddingTop } = getComputedStyle(frame);
    const scale = width / frame.offsetWidth;
    const point = {
      x: x + (frame.clientLeft + Number.parseFloat(paddingLeft) + within.x) * scale,
      y: y + (frame.clientTop + Number.parseFloat(paddingTop) + within.y) * scale,
    };
    return hitAt(point) === frame ? { point } : explain(point);
  }
  if (!isDrawn(this)) return { obstacle: "hidden" };
  const own = piecesOf(this);
  const hasStandIn = this !== element || isField(element) || !isControl(element);
  const point =
    // The line of a tree is often wider than what reacts in it.
    (this === element && isTreeItem(element) && choose(wordsOf(element), element, ELEMENT)) ||
    choose(own, element, isAnyPart ? OTHER_CONTROL : ICON) ||
    (hasStandIn && chooseStandIn(element, own)) ||
    ((isAround || isDrop || isAtOnce) && own.map(middleOf).find((place) => isTakenAround(hitAt(place))));
  if (point) return { point };
  const [piece] = own;
  return piece ? explain(middleOf(piece)) : { obstacle: "outside" };
}
