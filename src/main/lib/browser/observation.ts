// Reads a page for the agent. The agent gets references to elements, of which only the latest are valid.
import type { AgentCall, Browser, BrowserElementRef, Tab } from "./model.ts";
import { inAgentTab, type Operation } from "./queue.ts";
import { nameUnreadableDocument, readPage } from "./reading.ts";
import {
  chooseElements,
  describeElements,
  type ObservedElement,
  resolveBrowserObserveMaxElements,
  shareOptions,
} from "./rules/observation.ts";
import { collectElements, type PageElement, quotable, shorten } from "./rules/page-elements.ts";
import { framesAround, type PageNode } from "./rules/page-tree.ts";
import { findLastingParts } from "./rules/same-names.ts";
import { Effects, settle } from "./settling.ts";
import { getAgentTab, invalidateTabDocument, trace, updateNavigationState } from "./state.ts";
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
  return inAgentTab(browser, sessionId, call, (operation) => {
    return read(operation, limit, (all, chosen) => {
      invalidateTabDocument(operation.tab);
      return showElements(operation.tab, chosen, all);
    });
  });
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
    return read(operation, limit, (all, chosen) => showElements(operation.tab, chosen, all));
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
    const chosen = matches.slice(0, maxResults).map((element) => ({ ...element, isControl: true }));
    const observation = showFound(tab, chosen, [...chosen, ...matches.slice(maxResults)]);
    trace(tab, "find", `语义定位到 ${matches.length} 个元素`);
    return observation;
  });
}

async function read(
  operation: Operation,
  limit: number,
  show: (all: PageElement[], chosen: PageElement[]) => BrowserChanges,
): Promise<BrowserChanges> {
  const { tab } = operation;
  try {
    const page = await readPage(operation);
    const all = collectElements(page);
    const chosen = chooseElements(all, limit);
    const unreadable = all.length === 0 && (await nameUnreadableDocument(operation));
    const note = unreadable || (all.length === 0 && page.facts.hasPicture && ONLY_DRAWN);
    const result = { ...show(all, chosen), ...(note && { note }) };
    trace(tab, "observe", `读取到 ${chosen.length}/${all.length} 个元素`);
    return result;
  } catch (error) {
    const failure = error instanceof BrowserCdpTimeoutError ? "页面观察超时，可以稍等再试" : "页面观察失败";
    if (error instanceof BrowserOperationAbortedError) trace(tab, "observe", "页面观察已停止", "unknown");
    else trace(tab, "observe", failure, "failed");
    throw error;
  }
}

/** Gives references to the elements that the agent hasn't been shown yet, and takes back those of others. */
function showElements(tab: Tab, chosen: readonly PageElement[], all: readonly PageElement[]): BrowserChanges {
  const before = new Map(tab.shown);
  tab.shown.clear();
  tab.areRefsHeld = false;
  const described = describeElements(chosen, all);
  const describeReference = prepareReferences(all, described);
  const news = new Set<string>();
  const elements = chosen.flatMap((element, index) => {
    const { node, name, isControl } = element;
    const key = keyOf(node);
    const text = JSON.stringify(described[index]);
    const meaning = `${name} ${described[index]!.in ?? ""}`;
    const known = before.get(key);
    // Pages use an element again for another row. The old reference must not lead there.
    const isSame = known?.meaning === meaning;
    const ref = isSame ? known.ref : isControl ? `r${tab.generation}-${++tab.refCount}` : undefined;
    if (isSame) before.delete(key);
    if (ref) tab.refs.set(ref, describeReference(element, described[index]!));
    tab.shown.set(key, { ref, name, meaning, text });
    if (isSame && known.text === text) return [];
    news.add(name);
    return { ...(ref && { ref }), ...described[index] };
  });
  for (const { ref = "" } of before.values()) tab.refs.delete(ref);
  // What a page has only drawn anew isn't gone.
  const left = [...before.values()].filter(({ name, isFoundText }) => !isFoundText && !news.has(name));
  const gone = nameGone(left.map(({ name }) => name));
  const more = all.length - chosen.length;
  return { ...describePage(tab, elements, more), ...(gone.length > 0 && { gone }) };
}

/** Adds to what the agent has been shown. Its other references stay valid. */
function showFound(tab: Tab, chosen: readonly PageElement[], all: readonly PageElement[]): BrowserObservation {
  tab.areRefsHeld = false;
  const described = describeElements(chosen, all);
  const describeReference = prepareReferences(all, described);
  const elements = chosen.map((element, index) => {
    const { node, name, role } = element;
    // Elsewhere, the texts of a row are put together.
    const isFoundText = role === "text";
    const key = `${isFoundText ? "text " : ""}${keyOf(node)}`;
    const meaning = `${name} ${described[index]!.in ?? ""}`;
    const known = tab.shown.get(key);
    const ref = (known?.meaning === meaning && known.ref) || `r${tab.generation}-${++tab.refCount}`;
    if (known?.ref && known.ref !== ref) tab.refs.delete(known.ref);
    tab.refs.set(ref, describeReference(element, described[index]!));
    tab.shown.set(key, { ref, name, meaning, text: JSON.stringify(described[index]), isFoundText });
    return { ref, ...described[index] };
  });
  return describePage(tab, elements, all.length - chosen.length);
}

const keyOf = ({ frame, backendNodeId }: PageNode) => `${frame.process?.id ?? ""} ${backendNodeId}`;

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
function prepareReferences(all: readonly PageElement[], described: readonly ObservedElement[]) {
  const seenAt = Date.now();
  const kindOf = ({ role, name }: ObservedElement) => `${role} ${name}`;
  const kinds = Map.groupBy(described, kindOf);
  const rowReaders = new Map(
    [...kinds].map(([kind, same]) => [kind, findLastingParts(same.map(({ in: row = "" }) => row))]),
  );
  const readName = findLastingParts(all.flatMap(({ node, isControl }) => (isControl ? node.name : [])));
  return ({ node, role, name, editable }: PageElement, told: ObservedElement): BrowserElementRef => {
    const { backendNodeId, frame } = node;
    const label = name ? `${role}「${quotable(name, LABEL_LENGTH)}」` : role;
    const rows = told.in ? [rowReaders.get(kindOf(told))!(told.in)] : undefined;
    const names = { role, name: node.name, lastingName: readName(node.name) };
    const place = { backendNodeId, process: frame.process, frames: framesAround(node) };
    return { ...place, ...names, seenAt, label, editable, rows };
  };
}
