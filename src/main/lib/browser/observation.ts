// Reads a page for the agent through its accessibility tree. The agent gets references to elements, of which only the
// latest are valid.
import { cdp } from "./cdp.ts";
import type { AgentCall, Browser, Tab } from "./model.ts";
import { inAgentTab, type Turn } from "./queue.ts";
import {
  type AxNode,
  type BrowserObservationCandidate,
  browserObservationNameLimit,
  collectCandidates,
  FIND_DEPTH,
  prioritizeBrowserObservationCandidates,
  resolveBrowserObserveAxDepth,
  resolveBrowserObserveMaxElements,
} from "./rules/observation.ts";
import { invalidateTabDocument, trace, updateNavigationState } from "./state.ts";
import { BrowserCdpTimeoutError, BrowserOperationAbortedError, throwIfBrowserOperationAborted } from "./time-limits.ts";

const TREE_TIMEOUT_MS = 5000;
const LABEL_LENGTH = 80;
const RESULTS = { standard: 20, max: 50 };

export interface BrowserObservation {
  tabId: string;
  url: string;
  title: string;
  generation: number;
  elements: { ref: string; role: string; name: string; editable: boolean }[];
}

export interface BrowserQuery {
  role?: string;
  name?: string;
  exact?: boolean;
  maxResults?: number;
}

export async function observe(browser: Browser, sessionId: string, maxElements?: number, call: AgentCall = {}) {
  return inAgentTab(browser, sessionId, call, async (turn) => {
    const { tab } = turn;
    try {
      const limit = resolveBrowserObserveMaxElements(maxElements);
      const depth = resolveBrowserObserveAxDepth(limit);
      const chosen = prioritizeBrowserObservationCandidates(await readCandidates(turn, depth), limit);
      const observation = mintReferences(tab, chosen);
      trace(tab, "observe", `读取到 ${chosen.length}/${limit} 个元素（可交互优先，AX 深度 ${depth}）`);
      return observation;
    } catch (error) {
      const failure = error instanceof BrowserCdpTimeoutError ? "页面观察超时，可重试或重新加载页面" : "页面观察失败";
      if (error instanceof BrowserOperationAbortedError) trace(tab, "observe", "页面观察已停止", "unknown");
      else trace(tab, "observe", failure, "failed");
      throw error;
    }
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
    const matches = (await readCandidates(turn, FIND_DEPTH))
      .filter((node) => (!role || node.role.toLowerCase() === role) && hasName(node.name.toLowerCase()))
      .slice(0, maxResults);
    const observation = mintReferences(turn.tab, matches);
    trace(turn.tab, "find", `语义定位到 ${matches.length} 个元素（AX 深度 ${FIND_DEPTH}）`);
    return observation;
  });
}

async function readCandidates(turn: Turn, depth: number): Promise<BrowserObservationCandidate[]> {
  const { nodes = [] } = await cdp<{ nodes?: AxNode[] }>(
    turn,
    "Accessibility.getFullAXTree",
    { depth },
    TREE_TIMEOUT_MS,
  );
  throwIfBrowserOperationAborted(turn.signal);
  return collectCandidates(nodes);
}

function mintReferences(tab: Tab, chosen: readonly BrowserObservationCandidate[]): BrowserObservation {
  invalidateTabDocument(tab);
  const { tabId, generation } = tab;
  const elements = chosen.map(({ backendNodeId, role, name, editable }, index) => {
    const ref = `r${generation}-${index + 1}`;
    tab.refs.set(ref, { backendNodeId, editable, label: name ? `${role}「${name.slice(0, LABEL_LENGTH)}」` : role });
    return { ref, role, name: name.slice(0, browserObservationNameLimit(role)), editable };
  });
  updateNavigationState(tab);
  return { tabId, url: tab.state.url, title: tab.state.title, generation, elements };
}
