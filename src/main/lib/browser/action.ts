// The steps of an action on elements that the agent refers to. Each step first checks that the page is still the same,
// so that nothing is sent to another one.
import type { Params } from "../../../host/browser/pipe.ts";
import { BROWSER_WORDS } from "../../../host/partitions/browser-words.ts";
import { cdp, highlightAgentTarget } from "./cdp.ts";
import type { BrowserElementRef } from "./model.ts";
import type { Turn } from "./queue.ts";
import { throwIfBrowserOperationAborted } from "./time-limits.ts";

export interface Action {
  resolve(ref: string): BrowserElementRef;
  send<Reply = Params>(method: string, params: Params): Promise<Reply>;
  highlight(target: BrowserElementRef): Promise<void>;
  /** Scrolls the element into view first. */
  centerOf(target: BrowserElementRef): Promise<{ x: number; y: number }>;
}

export function beginAction(turn: Turn): Action {
  const { tab, signal } = turn;
  const { generation } = tab;

  function assertCurrentDocument(): void {
    throwIfBrowserOperationAborted(signal);
    if (tab.generation === generation && tab.view.alive()) return;
    throw new Error("页面已变化或标签已关闭，请先重新调用 BrowserObserve。");
  }

  const action: Action = {
    resolve(ref) {
      const target = tab.refs.get(ref);
      if (!target) throw new Error("元素引用已失效，请先重新调用 BrowserObserve。");
      return target;
    },
    async send(method, params) {
      assertCurrentDocument();
      return cdp(turn, method, params);
    },
    async highlight({ backendNodeId }) {
      assertCurrentDocument();
      await highlightAgentTarget(tab, backendNodeId);
    },
    async centerOf({ backendNodeId }) {
      let quad: number[] = [];
      try {
        await action.send("DOM.scrollIntoViewIfNeeded", { backendNodeId });
        quad = (await action.send<BoxReply>("DOM.getBoxModel", { backendNodeId })).model?.content ?? [];
      } catch (error) {
        if (!BROWSER_WORDS.noBox.test(String(error))) throw error;
      }
      assertCurrentDocument();
      if (quad.length < 8) throw new Error("目标元素当前不可点击，请重新观察页面。");
      const mean = (first: number) => (quad[first]! + quad[first + 2]! + quad[first + 4]! + quad[first + 6]!) / 4;
      return { x: mean(0), y: mean(1) };
    },
  };
  return action;
}

interface BoxReply {
  model?: { content?: number[] };
}
