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
import type { Point, PointReply, PointWish } from "./rules/script-inputs.ts";
import { buildBrowserPointFunction, type EvaluationReply } from "./rules/scripts.ts";
import { throwIfBrowserOperationAborted } from "./time-limits.ts";

/** Fixed heads and columns only cover some parts of the window, and dialogs need a moment to close. */
const ATTEMPTS: readonly (PointWish & { pauseMs?: number })[] = [
  {},
  { scrollTo: "center" },
  { scrollTo: "start" },
  { scrollTo: "end" },
  { scrollTo: "center", isAnyPart: true },
  { isAnyPart: true, pauseMs: 200 },
  { isAnyPart: true, pauseMs: 300 },
  { isAnyPart: true, isAround: true, pauseMs: 500 },
];
const COVER_LENGTH = 40;
export const MOUSE = "Input.dispatchMouseEvent";
const CORNER = { type: "mouseMoved", x: 0, y: 0 };
const TAB = { key: "Tab", code: "Tab", windowsVirtualKeyCode: 9 };

export interface Action {
  /** Whether the page is still there in which the action has begun. */
  isSamePage(): boolean;
  assertSamePage(): void;
  resolve(ref: string): BrowserElementRef;
  /** `process` is that of the element, if the command is about one. */
  send<Reply = Params>(method: string, params: Params, process?: FrameProcess): Promise<Reply>;
  highlight(target: BrowserElementRef): Promise<void>;
  /**
   * Where a click reaches the element. Scrolls to it if need be, and waits until nothing covers it. `isFree` lets the
   * pointer leave its last place, since a tip that it has left there can be in the way. `isDrop` is for what is dropped
   * on it.
   */
  pointOf(target: BrowserElementRef, wish?: { isFree?: boolean; isDrop?: boolean }): Promise<Point>;
  /** The same where it is just now. Undefined if there is no such point. */
  pointNow(target: BrowserElementRef): Promise<Point | undefined>;
  /** The place in the window of a point in the element's frame. Undefined if the frame is covered there. */
  fromFrame(target: BrowserElementRef, point: Point): Promise<Point | undefined>;
  /** Calls a function of the page's on the element, with another one if given. Undefined if the element is gone. */
  callOn(target: FrameProcess["owner"], code: string, other?: FrameProcess["owner"]): Promise<EvaluationReply>;
}

export function beginAction(operation: Operation): Action {
  const { tab, signal } = operation;
  const { generation } = tab;

  function isSamePage(): boolean {
    throwIfBrowserOperationAborted(signal);
    return tab.generation === generation && tab.view.alive();
  }

  function assertSamePage(): void {
    if (!isSamePage()) throw new Error("页面已变化或标签已关闭，请先重新调用 BrowserObserve。");
  }

  const action: Action = {
    isSamePage,
    assertSamePage,
    resolve(ref) {
      const target = tab.areRefsHeld ? undefined : tab.refs.get(ref);
      if (!target) throw new Error("元素引用已失效，请先重新调用 BrowserObserve。");
      return target;
    },
    async send(method, params, process) {
      assertSamePage();
      return cdp(operation, method, params, undefined, process?.id);
    },
    async highlight(target) {
      assertSamePage();
      await highlightAgentTarget(tab, target);
    },
    async callOn(target, functionDeclaration, other) {
      const resolve = ({ backendNodeId, process }: FrameProcess["owner"]) =>
        orGone(action.send<ResolvedNode>("DOM.resolveNode", { backendNodeId }, process));
      const { object } = await resolve(target);
      if (!object) return {};
      const request = {
        objectId: object.objectId,
        functionDeclaration,
        ...(other && { arguments: [{ objectId: (await resolve(other)).object?.objectId }] }),
        ...{ returnByValue: true, awaitPromise: true, userGesture: true },
      };
      return action.send<EvaluationReply>("Runtime.callFunctionOn", request, target.process);
    },
    async pointOf(target, { isFree, isDrop } = {}) {
      let reply: PointReply = {};
      for (const [attempt, { pauseMs, ...wish }] of ATTEMPTS.entries()) {
        if (pauseMs) await pause(pauseMs);
        reply = await findPoint(target, { ...wish, isDrop });
        if (reply.point) return reply.point;
        if (reply.obstacle === "hidden") break;
        if (reply.isCalendar) await leaveField();
        if (isFree && attempt === 0 && reply.obstacle === "covered") await action.send(MOUSE, CORNER);
      }
      throw new Error(explainObstacle(target.label, reply));
    },
    async pointNow(target) {
      return (await findPoint(target, { isAtOnce: true })).point;
    },
    async fromFrame(target, point) {
      return (await leaveFrames(target, { point })).point;
    },
  };

  async function findPoint(target: BrowserElementRef, wish: PointWish): Promise<PointReply> {
    return leaveFrames(target, await askForPoint(target, wish), wish.isAtOnce ?? false);
  }

  async function leaveFrames({ frames }: BrowserElementRef, inner: PointReply, isAtOnce = true): Promise<PointReply> {
    let reply = inner;
    for (const frame of frames) {
      if (reply.point) reply = await askForPoint(frame, { within: reply.point, isAtOnce });
    }
    return reply;
  }

  async function askForPoint(node: FrameProcess["owner"], wish: PointWish): Promise<PointReply> {
    const { result } = await action.callOn(node, buildBrowserPointFunction(wish));
    assertSamePage();
    return (result?.value ?? { obstacle: "hidden" }) as PointReply;
  }

  async function leaveField(): Promise<void> {
    for (const type of ["rawKeyDown", "keyUp"]) await action.send("Input.dispatchKeyEvent", { ...TAB, type });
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

function explainObstacle(label: string, { obstacle, cover = "" }: PointReply): string {
  if (obstacle === "hidden") return "目标元素当前不可点击，请重新观察页面。";
  if (obstacle === "inert") return `${label} 现在不接受点击，这一步没有做。多半要先完成它需要的内容，再重新观察。`;
  if (obstacle === "outside") {
    return `${label} 在窗口外面，点击到不了它。多半要先悬停在它那一行上，或打开它所在的菜单或面板，或请用户把浏览器面板拉宽。`;
  }
  return `${label} 被「${quotable(cover, COVER_LENGTH)}」挡住，点击到不了它。请先关掉或处理挡住它的内容，再重新观察。`;
}

interface ResolvedNode {
  object?: { objectId: string };
}
