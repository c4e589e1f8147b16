// Lets the agent drag one element to another, such as an entry to another place of its list.
import { setTimeout as pause } from "node:timers/promises";
import { type Action, beginAction, MOUSE } from "./action.ts";
import { cdp } from "./cdp.ts";
import { PRESS, pointBeforePress, RELEASE, unlessBusy } from "./input.ts";
import type { AgentCall, Browser, BrowserElementRef } from "./model.ts";
import { inAgentTab } from "./queue.ts";
import type { Point } from "./rules/script-inputs.ts";
import { buildBrowserSortFunction } from "./rules/scripts.ts";
import { assertSameTarget } from "./same-target.ts";
import { settle } from "./settling.ts";
import { buildState, trace } from "./state.ts";

/**
 * With the first pixels the page begins to drag, which has to be where the button was pressed, before it scrolls. Some
 * lists want the button to be held there for a moment, and others take that for a click if it hasn't moved at all.
 */
const BEGIN = [
  { pixels: 3, pauseMs: 300 },
  { pixels: 6, pauseMs: 80 },
];
/**
 * The parts of the way at which the pointer stops. Lists look at its direction, and if the button is released before
 * the target has accepted the element, nothing is dropped.
 */
const STOPS = [0.5, 0.9, 1, 1];
const STOP_MS = 80;

/** `order` is what the entries of the list say, if both elements are in one. */
export async function drag(browser: Browser, sessionId: string, from: string, to: string, call: AgentCall = {}) {
  if (!from || !to) throw new Error("拖拽需要源元素和目标元素。");
  if (from === to) throw new Error("拖拽源元素和目标元素不能相同。");
  return inAgentTab(browser, sessionId, call, async (operation) => {
    const { tab } = operation;
    const action = beginAction(operation);
    const [source, target] = [action.resolve(from), action.resolve(to)];
    // Scrolls to it before anything is pressed, if both have room in the window.
    await action.pointOf(target, { isDrop: true });
    await assertSameTarget(operation, target);
    const start = await pointBeforePress(operation, action, source);
    await action.send(MOUSE, { ...PRESS, ...start });
    async function moveTo(place: Point, pauseMs = STOP_MS): Promise<void> {
      await action.send(MOUSE, { type: "mouseMoved", button: "left", buttons: 1, ...place });
      await pause(pauseMs);
    }
    let unseen: string;
    try {
      for (const { pixels, pauseMs } of BEGIN) {
        await moveTo({ x: start.x + pixels, y: start.y + pixels }, pauseMs);
      }
      const inList = await askList<Point>(action, "findDropPoint", target, source);
      const end =
        (inList && (await action.fromFrame(target, inList))) ?? (await action.pointOf(target, { isDrop: true }));
      for (const part of STOPS) {
        await moveTo({ x: start.x + (end.x - start.x) * part, y: start.y + (end.y - start.y) * part });
      }
      unseen = await unlessBusy(() => action.send(MOUSE, { ...RELEASE, ...end }));
    } catch (error) {
      // Releases the button, so that it doesn't stay pressed in the page. The first error is the one that is reported.
      await cdp({ tab }, MOUSE, { ...RELEASE, ...start }).catch(() => {});
      throw error;
    }
    trace(tab, "drag", `从 ${source.label} 拖拽到 ${target.label}${unseen}`, "dispatched");
    await settle(operation, null);
    const order = await askList<string[]>(action, "tellOrder", target, source);
    return { state: buildState(tab.session), order };
  });
}

/** Undefined if the two elements aren't in one list, or no longer there. */
async function askList<Answer>(
  action: Action,
  question: "findDropPoint" | "tellOrder",
  target: BrowserElementRef,
  dragged: BrowserElementRef,
): Promise<Answer | undefined> {
  const reply = await action.callOn(target, buildBrowserSortFunction(question), dragged).catch(() => null);
  return (reply?.result?.value ?? undefined) as Answer | undefined;
}
