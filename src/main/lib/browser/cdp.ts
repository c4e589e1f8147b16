// Sends commands of the DevTools protocol to a tab's page, with a time limit.
import type { Params } from "../../../host/browser/pipe.ts";
import type { BrowserElementRef, Tab } from "./model.ts";
import type { Operation } from "./queue.ts";
import { invalidateTabDocument } from "./state.ts";
import {
  assertNoQuestion,
  BrowserCdpTimeoutError,
  throwIfBrowserOperationAborted,
  withBrowserCdpTimeout,
} from "./time-limits.ts";

const ACTION_HIGHLIGHT_DURATION_MS = 900;
const BLUE = { r: 59, g: 130, b: 246 };
const HIGHLIGHT = { showInfo: false, contentColor: { ...BLUE, a: 0.16 }, borderColor: { ...BLUE, a: 0.95 } };

/** `frameId` names a frame that has a process of its own. */
export async function cdp<Reply = Params>(
  { tab, signal }: Operation,
  method: string,
  params?: Params,
  limitMs?: number,
  frameId?: string,
): Promise<Reply> {
  throwIfBrowserOperationAborted(signal);
  const { devtools } = tab.view;
  if (!devtools.isAttached()) throw new Error("浏览器调试通道不可用。");
  makeReady(tab);
  try {
    return (await withBrowserCdpTimeout(
      () => devtools.send(method, params, frameId),
      method,
      limitMs,
      signal,
    )) as Reply;
  } catch (error) {
    if (error instanceof BrowserCdpTimeoutError) recoverDebugger(tab, method);
    throw error;
  }
}

/**
 * Fails if the page waits for an answer to a dialog. Stops a site that doesn't answer. Both would block all further
 * commands.
 */
export function makeReady(tab: Tab): void {
  assertNoQuestion(tab.view.question());
  if (tab.document === "overdue") tab.view.stop();
}

/** Highlights the element that the agent is about to use. If that fails, the action goes on. */
export async function highlightAgentTarget(tab: Tab, { backendNodeId, process }: BrowserElementRef): Promise<void> {
  clearTimeout(tab.highlightTimer);
  try {
    await cdp({ tab }, "Overlay.enable", {}, undefined, process?.id);
    const highlight = { backendNodeId, highlightConfig: HIGHLIGHT };
    await cdp({ tab }, "Overlay.highlightNode", highlight, undefined, process?.id);
    // Not sent with `cdp`, because a slow answer to this would make the agent's references invalid. The page may also
    // be gone by then.
    const hide = () => tab.view.devtools.send("Overlay.hideHighlight", {}, process?.id).catch(() => {});
    tab.highlightTimer = setTimeout(hide, ACTION_HIGHLIGHT_DURATION_MS);
  } catch (error) {
    console.warn("[受管浏览器] 无法渲染 Agent 操作高亮:", error);
  }
}

function recoverDebugger(tab: Tab, method: string): void {
  invalidateTabDocument(tab);
  try {
    tab.view.devtools.detach();
    tab.view.devtools.attach();
    console.warn(`[受管浏览器] CDP ${method} 超时，已重连调试通道。`);
  } catch (error) {
    console.error(`[受管浏览器] CDP ${method} 超时后无法重连调试通道:`, error);
  }
}
