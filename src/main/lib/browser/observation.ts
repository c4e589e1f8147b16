// Reads a page for the agent. The agent gets references to elements, of which only the latest are valid.
import type { AgentCall, Browser, BrowserElementRef, Tab } from "./model.ts";
import { inAgentTab, type Turn } from "./queue.ts";
import { readPage } from "./reading.ts";
import {
  chooseElements,
  describeElements,
  type ObservedElement,
  resolveBrowserObserveMaxElements,
} from "./rules/observation.ts";
import { collectElements, type PageElement, shorten } from "./rules/page-elements.ts";
import { Effects, settle } from "./settling.ts";
import { getAgentTab, invalidateTabDocument, trace, updateNavigationState } from "./state.ts";
import { BrowserCdpTimeoutError, BrowserOperationAbortedError } from "./time-limits.ts";

const LABEL_LENGTH = 80;
const GONE = { names: 10, length: 40 };
const RESULTS = { standard: 20, max: 50 };

export interface BrowserObservation {
  url: string;
  title: string;
  elements: ObservedElement[];
  /** How many elements were left out. Absent if there are none. */
  more?: number;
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
  return inAgentTab(browser, sessionId, call, (turn) => {
    return read(turn, limit, (all, chosen) => {
      invalidateTabDocument(turn.tab);
      return showElements(turn.tab, chosen, all);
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
  return inAgentTab(browser, sessionId, call, async (turn) => {
    await settle(turn, effects);
    return read(turn, limit, (all, chosen) => showElements(turn.tab, chosen, all));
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
  return inAgentTab(browser, sessionId, call, async (turn) => {
    const { tab } = turn;
    const all = collectElements(await readPage(turn), { isEachTextApart: true });
    const matches = all.filter((element) => (!role || element.role === role) && hasName(element.name.toLowerCase()));
    // A text that was looked for may be there to be clicked.
    const chosen = matches.slice(0, maxResults).map((element) => ({ ...element, isControl: true }));
    invalidateTabDocument(tab);
    const observation = showElements(tab, chosen, [...chosen, ...matches.slice(maxResults)]);
    trace(tab, "find", `语义定位到 ${matches.length} 个元素`);
    return observation;
  });
}

async function read<Result>(
  turn: Turn,
  limit: number,
  show: (all: PageElement[], chosen: PageElement[]) => Result,
): Promise<Result> {
  const { tab } = turn;
  try {
    const all = collectElements(await readPage(turn));
    const chosen = chooseElements(all, limit);
    const result = show(all, chosen);
    trace(tab, "observe", `读取到 ${chosen.length}/${all.length} 个元素`);
    return result;
  } catch (error) {
    const failure = error instanceof BrowserCdpTimeoutError ? "页面观察超时，可重试或重新加载页面" : "页面观察失败";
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
  const elements = chosen.flatMap((element, index) => {
    const { node, name, isControl } = element;
    const key = `${node.frame.process?.id ?? ""} ${node.backendNodeId}`;
    const text = JSON.stringify(described[index]);
    const meaning = `${name} ${described[index]!.in ?? ""}`;
    const known = before.get(key);
    // Pages use an element again for another row. The old reference must not lead there.
    const isSame = known?.meaning === meaning;
    const ref = isSame ? known.ref : isControl ? `r${tab.generation}-${++tab.refCount}` : undefined;
    if (isSame) before.delete(key);
    else if (ref) tab.refs.set(ref, describeReference(element));
    tab.shown.set(key, { ref, name, meaning, text });
    return isSame && known.text === text ? [] : { ...(ref && { ref }), ...described[index] };
  });
  for (const { ref = "" } of before.values()) tab.refs.delete(ref);

  updateNavigationState(tab);
  const { url, title } = tab.state;
  const more = all.length - chosen.length;
  const gone = nameGone([...before.values()].map(({ name }) => name));
  return { url, title, elements, ...(gone.length > 0 && { gone }), ...(more > 0 && { more }) };
}

function nameGone(names: readonly string[]): string[] {
  const said = [...new Set(names)].filter(Boolean).map((name) => shorten(name, GONE.length));
  return said.length > GONE.names ? [...said.slice(0, GONE.names), `…（共 ${said.length} 项）`] : said;
}

function describeReference({ node, role, name, editable }: PageElement): BrowserElementRef {
  const label = name ? `${role}「${shorten(name, LABEL_LENGTH)}」` : role;
  return { backendNodeId: node.backendNodeId, process: node.frame.process, label, editable };
}
