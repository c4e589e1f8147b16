// Reads a page for the agent. The agent gets references to elements, which are valid as long as their element is there.
import type { AgentCall, Browser, BrowserElementRef, ElementPlace, ShownElement, Tab } from "./model.ts";
import { inAgentTab, type Operation } from "./queue.ts";
import { nameUnreadableDocument, readPage } from "./reading.ts";
import { findLastingParts } from "./rules/lasting-texts.ts";
import {
  chooseElements,
  describeElements,
  type ObservedElement,
  resolveBrowserObserveMaxElements,
  shareOptions,
} from "./rules/observation.ts";
import { collectElements, type PageElement, quotable, shorten } from "./rules/page-elements.ts";
import { type FrameTree, framesAround, isThere, type PageNode } from "./rules/page-tree.ts";
import { Rows } from "./rules/same-names.ts";
import { findMoves, isSameName, isSameRow, nameOf, placeOf } from "./same-target.ts";
import { Effects, settle } from "./settling.ts";
import { getAgentTab, trace, updateNavigationState } from "./state.ts";
import { BrowserCdpTimeoutError, BrowserOperationAbortedError } from "./time-limits.ts";

const LABEL_LENGTH = 80;
const GONE = { names: 10, length: 40 };
const ONLY_DRAWN = "这个网页的内容是画出来的（图片或画布），读不到其中的文字和控件。请用 BrowserScreenshot 查看。";
const RESULTS = { standard: 20, max: 50 };

export interface BrowserObservation {
  url: string;
  title: string;
  elements: ObservedElement[];
  /** How many elements were left out. Absent if there are none. */
  more?: number;
  note?: string;
}

/** Without what the agent already knows of the same document. */
export interface BrowserChanges extends BrowserObservation {
  /** The names and texts that are no longer there. */
  gone?: string[];
}

export interface BrowserQuery {
  role?: string;
  name?: string;
  exact?: boolean;
  maxResults?: number;
}

export async function observe(browser: Browser, sessionId: string, maxElements?: number, call: AgentCall = {}) {
  const limit = resolveBrowserObserveMaxElements(maxElements);
  return inAgentTab(browser, sessionId, call, (operation) => read(operation, limit, { isWhole: true }));
}

/** Called before a step whose effect is to be observed. Null if there is no page yet. */
export function followEffects(browser: Browser, sessionId: string, { tabId }: AgentCall = {}): Effects | null {
  const session = browser.sessions.get(sessionId);
  return session?.tabs.has(tabId ?? session.agentTabId ?? "") ? new Effects(getAgentTab(session, tabId)) : null;
}

/** Waits until the page has come to rest. The references that the agent already has stay valid. */
export async function observeChanges(
  browser: Browser,
  sessionId: string,
  { effects, maxElements }: { effects: Effects | null; maxElements?: number },
  call: AgentCall = {},
): Promise<BrowserChanges> {
  const limit = resolveBrowserObserveMaxElements(maxElements);
  return inAgentTab(browser, sessionId, call, async (operation) => {
    await settle(operation, effects);
    return read(operation, limit);
  });
}

export async function find(browser: Browser, sessionId: string, query: BrowserQuery, call: AgentCall = {}) {
  const role = query.role?.trim().toLowerCase();
  const name = query.name?.trim().toLowerCase();
  const { exact, maxResults = RESULTS.standard } = query;
  if (!role && !name) throw new Error("语义定位至少需要 role 或 name。");
  if (!Number.isInteger(maxResults) || maxResults < 1 || maxResults > RESULTS.max) {
    throw new Error(`maxResults 必须是 1 到 ${RESULTS.max} 的整数。`);
  }
  const hasName = (own: string) => !name || (exact ? own === name : own.includes(name));
  return inAgentTab(browser, sessionId, call, async (operation) => {
    const { tab } = operation;
    const all = collectElements(await readPage(operation), { isEachTextApart: true });
    const matches = all.filter((element) => (!role || element.role === role) && hasName(element.name.toLowerCase()));
    // A text that was looked for may be there to be clicked.
    for (const element of matches) element.isControl = true;
    const shown = showElements(tab, matches.slice(0, maxResults), all, { areFound: true });
    const observation = describePage(tab, shown, matches.length - shown.length);
    trace(tab, "find", `语义定位到 ${matches.length} 个元素`);
    return observation;
  });
}

/** Tells only what the agent doesn't know yet, unless it wants the whole page. */
async function read(operation: Operation, limit: number, { isWhole = false } = {}): Promise<BrowserChanges> {
  const { tab } = operation;
  try {
    const page = await readPage(operation);
    const all = collectElements(page);
    const chosen = chooseElements(all, limit);
    const unreadable = all.length === 0 && (await nameUnreadableDocument(operation));
    const note = unreadable || (all.length === 0 && page.facts.hasPicture && ONLY_DRAWN);
    const before = new Map(tab.shown);
    const shown = showElements(tab, chosen, all);
    const gone = forgetGone(tab, page, all, before);
    trace(tab, "observe", `读取到 ${chosen.length}/${all.length} 个元素`);
    const isTold = ({ node }: PageElement) => tab.shown.has(keyOf(node));
    const isNews = ({ node }: PageElement) => tab.shown.get(keyOf(node)) !== before.get(keyOf(node));
    const answer = isWhole
      ? describePage(tab, shown, all.length - chosen.length)
      : describePage(
          tab,
          shown.filter((_, index) => isNews(chosen[index]!)),
          all.length - all.filter(isTold).length,
        );
    return { ...answer, ...(!isWhole && gone.length > 0 && { gone }), ...(note && { note }) };
  } catch (error) {
    const failure = error instanceof BrowserCdpTimeoutError ? "页面观察超时，可以稍等再试" : "页面观察失败";
    if (error instanceof BrowserOperationAbortedError) trace(tab, "observe", "页面观察已停止", "unknown");
    else trace(tab, "observe", failure, "failed");
    throw error;
  }
}

/**
 * Gives references to the elements that the agent hasn't been shown yet. Its other references stay valid. `areFound` is
 * for texts by themselves, which are elsewhere told with those around them.
 */
function showElements(
  tab: Tab,
  chosen: readonly PageElement[],
  all: readonly PageElement[],
  { areFound = false } = {},
): ObservedElement[] {
  tab.areRefsHeld = false;
  const rows = new Rows(all);
  const described = describeElements(chosen, rows);
  const describeReference = prepareReferences(all, rows);
  const hasMoved = findMoves(tab, all, rows);
  const known = chosen.map((element) => findKnown(tab, element, rows, hasMoved));
  return chosen.map((element, index) => {
    const { node, name, role, isControl } = element;
    // Pages use an element again for another row. The old reference must not lead there.
    const ref = known[index]?.ref ?? (isControl ? `r${tab.generation}-${++tab.refCount}` : undefined);
    if (ref) tab.refs.set(ref, describeReference(element));
    const { in: row, ...content } = described[index]!;
    // Another text of the same row says nothing new, but that there are several rows by now does.
    const text = JSON.stringify([content, row !== undefined]);
    const isPart = areFound && role === "text";
    if (!isPart && known[index]?.text !== text) tab.shown.set(keyOf(node), { ref, place: placeOf(node), name, text });
    return { ...(ref && { ref }), ...described[index] };
  });
}

/** What the agent was told of an element, if that is still the same. */
function findKnown(
  tab: Tab,
  element: PageElement,
  rows: Rows,
  hasMoved: ReturnType<typeof findMoves>,
): ShownElement | undefined {
  const known = tab.shown.get(keyOf(element.node));
  const target = tab.refs.get(known?.ref ?? "");
  if (!target) return known?.name === element.name && !element.isControl ? known : undefined;
  const isSame = isSameName(target, nameOf(element.node));
  const isInRow = target.marks.length === 0 || isSameRow(target, rows.textsOf(element));
  return isSame && isInRow && !hasMoved(target, element) ? known : undefined;
}

/** Takes back what can't be seen any more, and names it. What lies behind a dialog is still there. */
function forgetGone(
  tab: Tab,
  page: FrameTree,
  all: readonly PageElement[],
  before: ReadonlyMap<string, ShownElement>,
): string[] {
  const told = new Set(all.map(({ node }) => keyOf(node)));
  const isGone = (place: ElementPlace) => !told.has(keyOfPlace(place)) && !isThere(page, place);
  const names: string[] = [];
  for (const [key, element] of before) {
    const now = tab.shown.get(key);
    // What has kept its reference has only changed.
    const isSame = now === element || (now?.ref !== undefined && now.ref === element.ref);
    if (!isSame) names.push(element.name);
    else if (isGone(element.place)) {
      tab.shown.delete(key);
      names.push(element.name);
    }
  }
  for (const [ref, target] of tab.refs) if (isGone(target)) tab.refs.delete(ref);
  // What a page has only drawn anew isn't gone.
  const present = new Set([...tab.shown.values()].map(({ name }) => name));
  return nameGone(names.filter((name) => !present.has(name)));
}

const keyOfPlace = ({ backendNodeId, process }: ElementPlace) => `${process?.id ?? ""} ${backendNodeId}`;
/** What a style writes has the place of its element, which may be told as well. Only the node around it is its own. */
const keyOf = (node: PageNode) => keyOfPlace(placeOf(node.ax.backendDOMNodeId ? node : (node.parent ?? node)));

function describePage(tab: Tab, elements: ObservedElement[], more: number): BrowserObservation {
  updateNavigationState(tab);
  const { url, title } = tab.state;
  return { url, title, elements: shareOptions(elements), ...(more > 0 && { more }) };
}

function nameGone(names: readonly string[]): string[] {
  const said = [...new Set(names)].filter(Boolean).map((name) => shorten(name, GONE.length));
  return said.length > GONE.names ? [...said.slice(0, GONE.names), `…（共 ${said.length} 项）`] : said;
}

/** What the steps that follow have to know of each element. */
function prepareReferences(all: readonly PageElement[], rows: Rows) {
  const seenAt = Date.now();
  const readName = findLastingParts(all.flatMap(({ node, isControl }) => (isControl ? nameOf(node) : [])));
  return (element: PageElement): BrowserElementRef => {
    const { node, role, name, editable } = element;
    const label = name ? `${role}「${quotable(name, LABEL_LENGTH)}」` : role;
    const marks = rows.marksOf(element).map(({ text, nodes }) => ({ text, places: nodes.map(placeOf) }));
    const beside = rows.saidBeside(element).map((said) => ({
      text: said.text,
      places: [said.node, ...said.node.pieces].map(placeOf),
    }));
    const names = { role, name: nameOf(node), lastingName: readName(nameOf(node)) };
    return { ...placeOf(node), frames: framesAround(node), ...names, seenAt, label, editable, marks, beside };
  };
}
