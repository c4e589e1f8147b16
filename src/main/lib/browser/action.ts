// The steps of an action on elements that the agent refers to. Each step first checks that the page is still the same,
// so that nothing is sent to another one.
import { setTimeout as pause } from "node:timers/promises";
import type { Params } from "../../../host/browser/pipe.ts";
import { BROWSER_WORDS } from "../../../host/partitions/browser-words.ts";
import { cdp, highlightAgentTarget } from "./cdp.ts";
import type { BrowserElementRef } from "./model.ts";
import type { Operation } from "./queue.ts";
import { quotable } from "./rules/page-elements.ts";
import type { FrameProcess } from "./rules/page-tree.ts";
import { buildBrowserCoverFunction, type EvaluationReply } from "./rules/scripts.ts";
import { throwIfBrowserOperationAborted } from "./time-limits.ts";

/** Dialogs need a moment to close. */
const COVER_PAUSES_MS = [0, 0, 200, 300, 500];
const COVER_LENGTH = 40;
const TAB = { key: "Tab", code: "Tab", windowsVirtualKeyCode: 9 };

interface Cover {
  name?: string;
  isCalendar?: boolean;
  /** Nothing covers it, but a click wouldn't be on the page. */
  isBesideWindow?: boolean;
  /** Seen from the control's centre, where its label is, which does the same. */
  label?: Point;
}

interface Point {
  x: number;
  y: number;
}

export interface Action {
  resolve(ref: string): BrowserElementRef;
  /** `process` is that of the element, if the command is about one. */
  send<Reply = Params>(method: string, params: Params, process?: FrameProcess): Promise<Reply>;
  highlight(target: BrowserElementRef): Promise<void>;
  /** Scrolls the element into view first, and waits until nothing covers it. */
  centerOf(target: BrowserElementRef): Promise<Point>;
  /** Calls a function of the page's on the element. Undefined if the element is gone. */
  callOn(target: Pick<BrowserElementRef, "backendNodeId" | "process">, code: string): Promise<EvaluationReply>;
}

export function beginAction(operation: Operation): Action {
  const { tab, signal } = operation;
  const { generation } = tab;

  function assertCurrentDocument(): void {
    throwIfBrowserOperationAborted(signal);
    if (tab.generation === generation && tab.view.alive()) return;
    throw new Error("页面已变化或标签已关闭，请先重新调用 BrowserObserve。");
  }

  const action: Action = {
    resolve(ref) {
      const target = tab.areRefsHeld ? undefined : tab.refs.get(ref);
      if (!target) throw new Error("元素引用已失效，请先重新调用 BrowserObserve。");
      return target;
    },
    async send(method, params, process) {
      assertCurrentDocument();
      return cdp(operation, method, params, undefined, process?.id);
    },
    async highlight(target) {
      assertCurrentDocument();
      await highlightAgentTarget(tab, target);
    },
    async callOn({ backendNodeId, process }, functionDeclaration) {
      const { object } = await orGone(action.send<ResolvedNode>("DOM.resolveNode", { backendNodeId }, process));
      if (!object) return {};
      const request = { objectId: object.objectId, functionDeclaration, returnByValue: true, userGesture: true };
      return action.send<EvaluationReply>("Runtime.callFunctionOn", request, process);
    },
    async centerOf(target) {
      let cover: Cover | undefined;
      for (const [attempt, pauseMs] of COVER_PAUSES_MS.entries()) {
        if (pauseMs) await pause(pauseMs);
        const center = await measure(target);
        const isCentered = attempt === 1;
        // In a frame of another site, positions are those within it.
        const place = { ...center.within, isCentered };
        cover = (await action.callOn(target, buildBrowserCoverFunction(place))).result?.value as Cover | undefined;
        if (!cover || cover.label) {
          const { x, y } = isCentered ? (await measure(target)).point : center.point;
          return { x: x + (cover?.label?.x ?? 0), y: y + (cover?.label?.y ?? 0) };
        }
        if (cover.isCalendar) await leaveField();
      }
      if (cover?.isBesideWindow)
        throw new Error(
          `${target.label} 在窗口外面，点击到不了它。多半要先打开它所在的菜单或面板，或请用户把浏览器面板拉宽。`,
        );
      const name = quotable(cover?.name ?? "", COVER_LENGTH);
      throw new Error(`${target.label} 被「${name}」挡住，点击到不了它。请先关掉或处理挡住它的内容，再重新观察。`);
    },
  };

  async function measure(target: BrowserElementRef): Promise<{ point: Point; within: Point }> {
    const quad = await boxOf(target);
    const mean = (first: number) => (quad[first]! + quad[first + 2]! + quad[first + 4]! + quad[first + 6]!) / 4;
    const within = { x: mean(0), y: mean(1) };
    const point = { ...within };
    // Each frame of another site only knows positions within it.
    for (let { process } = target; process; process = process.owner.process) {
      const [x = 0, y = 0] = await boxOf(process.owner);
      point.x += x;
      point.y += y;
    }
    return { point, within };
  }

  async function leaveField(): Promise<void> {
    for (const type of ["rawKeyDown", "keyUp"]) await action.send("Input.dispatchKeyEvent", { ...TAB, type });
  }

  async function boxOf({ backendNodeId, process }: FrameProcess["owner"]): Promise<number[]> {
    let quad: number[] = [];
    try {
      await action.send("DOM.scrollIntoViewIfNeeded", { backendNodeId }, process);
      quad = (await action.send<BoxReply>("DOM.getBoxModel", { backendNodeId }, process)).model?.content ?? [];
    } catch (error) {
      if (!BROWSER_WORDS.noBox.test(String(error))) throw error;
    }
    assertCurrentDocument();
    if (quad.length < 8) throw new Error("目标元素当前不可点击，请重新观察页面。");
    return quad;
  }
  return action;
}

/** Many pages build a form anew after a choice in it. */
export async function orGone<Result>(step: Promise<Result>): Promise<Result> {
  try {
    return await step;
  } catch (error) {
    if (!BROWSER_WORDS.noBox.test(String(error))) throw error;
    throw new Error("网页已经把这个元素换掉或隐藏了，这一步没有做。请重新观察，再操作。", { cause: error });
  }
}

interface ResolvedNode {
  object?: { objectId: string };
}

interface BoxReply {
  model?: { content?: number[] };
}
