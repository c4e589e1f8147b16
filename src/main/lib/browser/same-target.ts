// Lists use their elements again for other rows, also between a look and the step that follows it. So a step first makes
// sure that its reference still leads to what the agent was told.
import { BROWSER_WORDS } from "../../../host/partitions/browser-words.ts";
import { type Action, beginAction } from "./action.ts";
import type { BrowserElementRef, ElementPlace, KnownText, Tab } from "./model.ts";
import type { Operation } from "./queue.ts";
import { readPage } from "./reading.ts";
import { COUNT, isInTime, isSameText, readMoves, STATE } from "./rules/lasting-texts.ts";
import { collectElements, type PageElement, quotable } from "./rules/page-elements.ts";
import { type AxNode, type PageNode, textValue } from "./rules/page-tree.ts";
import { Rows } from "./rules/same-names.ts";
import { buildBrowserListedFunction } from "./rules/scripts.ts";

const NAME_LENGTH = 80;

export const isSamePlace = (one: ElementPlace, other: ElementPlace) =>
  one.backendNodeId === other.backendNodeId && one.process?.id === other.process?.id;

export const placeOf = ({ frame, backendNodeId }: PageNode): ElementPlace => ({
  backendNodeId,
  process: frame.process,
});

/** As the browser says it. */
export const nameOf = ({ ax }: PageNode) => textValue(ax.name);

/** `node` is the element as it is now, if that has been read. */
export async function assertSameTarget(operation: Operation, target: BrowserElementRef, node?: AxNode): Promise<void> {
  const action = beginAction(operation);
  const now = node ?? (await readAxNode(action, target));
  await assertSameName(operation, action, target, now);
  await assertSameRow(operation, action, target, textValue(now?.name) === target.name);
}

/** Undefined if the element isn't shown. */
export async function readAxNode(
  action: Action,
  { backendNodeId, process }: ElementPlace,
): Promise<AxNode | undefined> {
  const query = { backendNodeId, fetchRelatives: false };
  try {
    const { nodes } = await action.send<{ nodes?: AxNode[] }>("Accessibility.getPartialAXTree", query, process);
    return nodes?.find((node) => node.backendDOMNodeId === backendNodeId);
  } catch (error) {
    if (BROWSER_WORDS.noBox.test(String(error))) return undefined;
    throw error;
  }
}

/** A control that isn't in a list may change its name, such as one that counts or shows the news. */
async function assertSameName(
  { tab }: Operation,
  action: Action,
  target: BrowserElementRef,
  node: AxNode | undefined,
): Promise<void> {
  const name = textValue(node?.name);
  if (!node || node.ignored || target.editable || !target.name || name === target.name) return;
  // What a style writes isn't the name of its element.
  if (target.role === "text" && !isText(node)) return;
  // Not that of an option, which a list shows when it was chosen.
  const isAnothers = [...tab.refs.values()].some(
    (other) => other.role === target.role && other.name === name && !isSamePlace(other, target),
  );
  if (!isAnothers) {
    if (isSameName(target, name)) return;
    const { result } = await action.callOn(target, buildBrowserListedFunction());
    if (result?.value !== true) return;
  }
  refuse(target, `现在是「${quotable(name, NAME_LENGTH)}」`);
}

async function assertSameRow(
  operation: Operation,
  action: Action,
  target: BrowserElementRef,
  hasOldName: boolean,
): Promise<void> {
  const { marks, beside } = target;
  const read = (texts: readonly KnownText[]) => Promise.all(texts.map(({ places }) => readText(action, places)));
  // Most rows still have the texts themselves.
  const [known, around] = await Promise.all([read(marks), read(beside)]);
  const isUnchanged = hasOldName && beside.every(({ text }, index) => text === around[index]);
  if (isUnchanged && isSameRow(target, known)) return;
  const all = collectElements(await readPage(operation), { isEachTextApart: true });
  const rows = new Rows(all);
  const find = (place: ElementPlace) => all.find(({ node }) => isSamePlace(place, placeOf(node)));
  const textsOf = (place: ElementPlace) => {
    const element = find(place);
    return element && rows.textsOf(element);
  };
  const element = find(target);
  if (!element) return;
  const isSame = isSameRow(target, known) || isSameRow(target, rows.textsOf(element));
  if (isSame && !findMoves(operation.tab, all, rows)(target, element)) return;
  if (isSame && !hasOldName) refuse(target, `现在是「${quotable(nameOf(element.node), NAME_LENGTH)}」`);
  const alike = [...operation.tab.refs.values()].filter(
    ({ role, name, seenAt }) => role === target.role && name === target.name && seenAt === target.seenAt,
  );
  if (!isSame && haveClocksGoneOn(alike, textsOf)) return;
  const row = (isSame ? beside : marks).map(({ text }) => text).join(" ");
  refuse(target, `已经不在「${quotable(row, NAME_LENGTH)}」这一行`);
}

function refuse({ label }: BrowserElementRef, change: string): never {
  throw new Error(`没有操作：页面变了，${label} ${change}。请重新观察，再选要操作的那一项。`);
}

/** Whether an element still stands in the row in which the agent has seen it, of which these are the texts by now. */
export function isSameRow({ marks }: BrowserElementRef, texts: readonly string[]): boolean {
  return marks.every((mark) => texts.some((text) => isSameText(mark.text, text)));
}

/**
 * For one look at a page. The returned function tells whether another element now says what this one said, and stands
 * beside what this one stood beside. A row that has arrived since is known by nothing else if it differs only in its
 * number or date. If it has just another state, it is still the same.
 */
export function findMoves({ refs }: Tab, all: readonly PageElement[], rows: Rows) {
  // Both are made when they are first needed: what all rows of a long list say takes long to read.
  let shown: ReadonlyMap<string, readonly PageElement[]> | undefined;
  let told: ReadonlyMap<string, readonly BrowserElementRef[]> | undefined;
  return (target: BrowserElementRef, element: PageElement): boolean => {
    const name = nameOf(element.node);
    if (!isSameName(target, name)) return false;
    const now = new Set(rows.saidBeside(element).map(({ text }) => withoutCounts(text)));
    const stays = ({ text }: { text: string }) => STATE.test(text) || now.has(withoutCounts(text));
    if (withoutCounts(name) === withoutCounts(target.name) && target.beside.every(stays)) return false;
    shown ??= Map.groupBy(all, (one) => say(nameOf(one.node), rows.saidBeside(one)));
    told ??= Map.groupBy(refs.values(), (ref) => say(ref.name, ref.beside));
    const said = say(target.name, target.beside);
    // A later look doesn't count, since it has given new references to the rows that had moved.
    const known = told.get(said)?.filter((ref) => ref.seenAt <= target.seenAt) ?? [];
    const others = shown.get(said)?.filter((one) => one !== element && one.role === target.role) ?? [];
    return others.some((one) => !known.some((ref) => isSamePlace(ref, placeOf(one.node))));
  };
}

const withoutCounts = (text: string) => text.replace(COUNT, "0");

const say = (name: string, beside: readonly { text: string }[]) =>
  [name, ...beside.map(({ text }) => text)].map(withoutCounts).join("\n");

/**
 * Whether only the clocks in these rows have gone on. In a list that has lost a row, other times stand beside the others
 * too, but not all by the same amount.
 */
function haveClocksGoneOn(
  targets: readonly BrowserElementRef[],
  textsOf: (place: ElementPlace) => string[] | undefined,
): boolean {
  const moves = targets.flatMap((target) =>
    target.marks.flatMap(({ text }) => {
      const found = textsOf(target)?.flatMap((now) => readMoves(text, now) ?? []);
      return found?.length ? found : Number.NaN;
    }),
  );
  const [first = Number.NaN] = moves;
  const isAlike = moves.length > 1 && moves.every((move) => Math.abs(move - first) <= 1);
  return isAlike && isInTime(first, secondsSince(targets[0]!));
}

/** The text that stands in these places by now. */
async function readText(action: Action, places: readonly ElementPlace[]): Promise<string> {
  const present = await Promise.all(places.map((place) => readAxNode(action, place)));
  return present.map((node) => textValue(node?.value ?? node?.name)).join("");
}

const isText = (node: AxNode | undefined) => /text$/i.test(textValue(node?.role));

const secondsSince = ({ seenAt }: BrowserElementRef) => (Date.now() - seenAt) / 1000;

/** Whether an element still has the name that the agent was told, but for what goes on by itself. */
export function isSameName(target: BrowserElementRef, name: string): boolean {
  const hasGoneOn = (move: number) => move === 0 || isInTime(move, secondsSince(target));
  return isSameText(target.lastingName, name) || readMoves(target.name, name)?.every(hasGoneOn) === true;
}
