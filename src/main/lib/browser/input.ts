// Lets the agent use a page like a person: with the pointer, the keyboard and by choosing files.
import type { BrowserState } from "@velmora/shared/types/managed-browser.ts";
import type { Params } from "../../../host/browser/pipe.ts";
import { type Action, beginAction, MOUSE, orGone } from "./action.ts";
import { cdp } from "./cdp.ts";
import type { AgentCall, Browser, BrowserElementRef, Tab } from "./model.ts";
import { inAgentTab, type Operation } from "./queue.ts";
import { assertTextLength, parseBrowserPressAction } from "./rules/keys.ts";
import { quotable } from "./rules/page-elements.ts";
import { hasState, isDateAxNode, isEditableAxNode, textValue } from "./rules/page-tree.ts";
import type { BrowserWaitCondition, Point } from "./rules/script-inputs.ts";
import {
  buildBrowserFillFunction,
  buildBrowserJoinsLinesExpression,
  buildBrowserTypingObstacleExpression,
  type EvaluationReply,
} from "./rules/scripts.ts";
import { assertSameTarget, isSamePlace, readAxNode } from "./same-target.ts";
import { buildState, trace } from "./state.ts";
import { BrowserCdpTimeoutError, BrowserOperationAbortedError, describeUnseen } from "./time-limits.ts";
import { assertWaitCondition, waitForCondition } from "./waiting.ts";

const KEY = "Input.dispatchKeyEvent";
export const PRESS = { type: "mousePressed", button: "left", clickCount: 1 };
export const RELEASE = { ...PRESS, type: "mouseReleased" };
const MODIFIERS = { control: 2, command: 4 };

export async function click(browser: Browser, sessionId: string, ref: string, call: AgentCall = {}) {
  return perform(browser, sessionId, call, "click", async (operation) => {
    const { clicked, unseen } = await clickRef(operation, ref);
    return clicked + unseen;
  });
}

/** Clicks and waits for the effect, without any other operation of the tab in between. */
export async function act(
  browser: Browser,
  sessionId: string,
  { ref, condition, timeoutMs }: { ref: string; condition?: BrowserWaitCondition; timeoutMs?: number },
  call: AgentCall = {},
) {
  if (condition) assertWaitCondition(condition, timeoutMs);
  return inAgentTab(browser, sessionId, call, async (operation) => {
    const { tab } = operation;
    const { clicked, unseen } = await clickRef(operation, ref);
    trace(tab, "click", clicked, "dispatched");
    const summary = condition ? `点击后等待${condition.kind}条件` : "点击操作";
    try {
      const wait = condition ? await waitForCondition(operation, condition, timeoutMs) : null;
      trace(tab, "act", summary + unseen, wait?.matched === false ? "failed" : "verified");
      return { state: buildState(tab.session), wait };
    } catch (error) {
      if (error instanceof BrowserOperationAbortedError) throw error;
      trace(tab, "act", `${summary}。${describeUnseen(error)}`, "unknown");
      return { state: buildState(tab.session), wait: null };
    }
  });
}

export async function hover(browser: Browser, sessionId: string, ref: string, call: AgentCall = {}) {
  return perform(browser, sessionId, call, "hover", async (operation) => {
    const action = beginAction(operation);
    const target = action.resolve(ref);
    await pointAt(operation, action, target);
    return `悬停 ${target.label}`;
  });
}

const PLACE_LENGTH = 40;

export async function fill(browser: Browser, sessionId: string, ref: string, text: string, call: AgentCall = {}) {
  assertTextLength(text);
  return perform(browser, sessionId, call, "fill", async (operation) => {
    const action = beginAction(operation);
    const target = action.resolve(ref);
    if (!target.editable) {
      throw new Error("目标元素不是可编辑字段，请重新观察后选择 input、textarea 或 contenteditable。");
    }
    const node = await readAxNode(action, target);
    await assertSameTarget(operation, target, node);
    await action.highlight(target);
    if (node && hasState(node, "readonly")) {
      throw new Error(`${target.label} 是只读的，不能直接输入。它的内容多半要点开来选：请点击它，再选择。`);
    }
    if (node && isDateAxNode(node)) {
      await fillDate(action, target, text);
      return `在 ${target.label} ${describeTyping(text)}`;
    }
    await focusField(action, target);
    const selectAll = { key: "a", code: "KeyA", windowsVirtualKeyCode: 65, modifiers: controlKey(operation) };
    // Without the key's code, nothing is selected. On macOS, the command is needed too.
    await action.send(KEY, { ...selectAll, type: "keyDown", commands: ["selectAll"] });
    await action.send(KEY, { ...selectAll, type: "keyUp" });
    action.assertSamePage();
    const unseen = await typeText(operation, text);
    keepRows(operation.tab, target, text);
    return `在 ${target.label} ${describeTyping(text)}${unseen || (await tellLoss(action, target, text))}`;
  });
}

/**
 * Of "3万", a field for numbers takes 3, and one with a greatest length drops the last digits of a telephone number. What
 * the page itself leaves out is no loss: it makes 100 of "100.00", and takes the +86 off a telephone number.
 */
async function tellLoss(action: Action, target: BrowserElementRef, text: string): Promise<string> {
  const question = `function () {
    const [isNumber, hasLimit] = [this.type === "number", this.maxLength > 0];
    const isCut = isNumber ? !this.value : hasLimit && this.maxLength < ${text.length};
    return isCut || (${OTHER_NUMBER.test(text)} && (isNumber || hasLimit)) ? this.value : undefined;
  }`;
  let value: unknown;
  const unseen = await unlessBusy(async () => {
    value = (await action.callOn(target, question)).result?.value;
  }).catch(() => ""); // The page may have moved on with the text.
  if (typeof value !== "string" || countSigns(value) >= countSigns(text)) return unseen;
  return `。注意：字段只收下了 ${[...value].length} 个字符，其余的丢了。请重填：文字写短些，金额和号码只写数字，如 30000`;
}

/** Such as "3万" and "3 million", or "10x20", which a field for numbers takes for 1020. */
const OTHER_NUMBER = /[百千万亿]|([kKM]|illion)\b|\d\p{L}+\d/u;
const countSigns = (text: string): number => text.match(/[\p{L}\p{N}]/gu)?.length ?? 0;

/** Returns what is to be said of it, if the page hasn't answered. */
async function typeText(operation: Operation, text: string): Promise<string> {
  const action = beginAction(operation);
  const question = { expression: buildBrowserJoinsLinesExpression(), returnByValue: true };
  const isJoined =
    text.includes("\n") && (await action.send<EvaluationReply>("Runtime.evaluate", question)).result?.value;
  action.assertSamePage();
  const lines = isJoined ? text.split(/\r?\n/) : [text];
  return sendAll(operation, [
    // Enter would send the message in a chat.
    ...lines.flatMap((line, index) => [
      ...(index > 0 ? pressNothing(["insertNewline"]) : []),
      ["Input.insertText", { text: line }] as const,
    ]),
    // Some fields only notice keys.
    ...pressNothing(),
  ]);
}

/** This key means nothing, and is what a phone's keyboard sends with any text. */
function pressNothing(commands: string[] = []): Command[] {
  const key = { key: "Unidentified", windowsVirtualKeyCode: 229 };
  return [
    [KEY, { ...key, type: "rawKeyDown", commands }],
    [KEY, { ...key, type: "keyUp" }],
  ];
}

type Command = readonly [method: string, params: Params];

/** Returns what is to be said of it, if the page hasn't answered. It gets the rest all the same, when it is free. */
async function sendAll(operation: Operation, commands: readonly Command[]): Promise<string> {
  let sent = 0;
  const unseen = await unlessBusy(async () => {
    for (const [method, params] of commands) {
      sent++;
      await cdp(operation, method, params);
    }
  });
  for (const command of commands.slice(sent)) sendLater(operation, command);
  return unseen;
}

/** A page that is too busy to answer has got what was sent. Making the step again would, for instance, order twice. */
export async function unlessBusy(step: () => Promise<unknown>): Promise<string> {
  try {
    await step();
    return "";
  } catch (error) {
    if (error instanceof BrowserCdpTimeoutError) return `。${describeUnseen(error)}`;
    throw error;
  }
}

function sendLater({ tab }: Operation, [method, params]: Command): void {
  tab.view.devtools.send(method, params).catch(() => {});
}

/** What the agent itself has changed in a row doesn't make it another one. */
function keepRows({ refs }: Tab, field: BrowserElementRef, text: string): void {
  for (const { marks, beside } of refs.values()) {
    for (const mark of [...marks, ...beside])
      if (mark.places.some((place) => isSamePlace(place, field))) mark.text = textValue(text);
  }
}

/** Presses a key, which goes to the focused element of the present document. */
export async function press(browser: Browser, sessionId: string, input: string, call: AgentCall = {}) {
  const pressed = parseBrowserPressAction(input);
  return perform(browser, sessionId, call, "press", async (operation) => {
    if (pressed.kind === "text") {
      const { result } = await cdp<EvaluationReply>(operation, "Runtime.evaluate", {
        expression: buildBrowserTypingObstacleExpression(),
        returnByValue: true,
      });
      if (result?.value) {
        const place = quotable(String(result.value), PLACE_LENGTH);
        throw new Error(`没有输入：焦点在「${place}」上，不在输入框里。请先点击要填的字段，或改用 BrowserFill。`);
      }
      return describeTyping(pressed.text) + (await typeText(operation, pressed.text));
    }
    const { kind: _, text, ...key } = pressed;
    const unseen = await sendAll(operation, [
      [KEY, { ...key, type: "rawKeyDown" }],
      ...(text ? [[KEY, { ...key, type: "char", text }] as const] : []),
      [KEY, { ...key, type: "keyUp" }],
    ]);
    return `按下 ${key.code}${unseen}`;
  });
}

/** `steps` returns the text for the trace. It isn't known whether the page has reacted to them. */
export function perform(
  browser: Browser,
  sessionId: string,
  call: AgentCall,
  name: string,
  steps: (operation: Operation) => Promise<string>,
): Promise<BrowserState> {
  return inAgentTab(browser, sessionId, call, async (operation) => {
    trace(operation.tab, name, await steps(operation), "dispatched");
    return buildState(operation.tab.session);
  });
}

/** `unseen` is what is to be said if the page hasn't answered. */
export async function clickRef(operation: Operation, ref: string): Promise<{ clicked: string; unseen: string }> {
  const action = beginAction(operation);
  const target = action.resolve(ref);
  const node = await readAxNode(action, target);
  if (node && hasState(node, "disabled")) {
    throw new Error(
      `${target.label} 现在不可用，点击不会有反应。请先补全它需要的内容；都填好了，就用 BrowserPress 按 Tab 离开刚填的字段，再重新观察。`,
    );
  }
  const isChoice = node && /option$/i.test(textValue(node.role)) && (await isOneOfSeveral(action, target));
  const keys = isChoice && { modifiers: controlKey(operation) };
  const point = await pointBeforePress(operation, action, target);
  const release = { ...RELEASE, ...point, ...keys };
  let isReleased = false;
  const unseen = await unlessBusy(async () => {
    await action.send(MOUSE, { ...PRESS, ...point, ...keys });
    // A form can check the field that is left, and then moves its button down under a message. If the element has gone,
    // or even its page, the press has done what it was for.
    const end = await action.pointNow(target).catch((error) => {
      if (error instanceof BrowserCdpTimeoutError) throw error;
    });
    isReleased = true;
    if (action.isSamePage()) await action.send(MOUSE, { ...release, ...end });
  });
  if (!isReleased && operation.tab.document === "there") sendLater(operation, [MOUSE, release]);
  return { clicked: `点击 ${target.label}`, unseen };
}

const controlKey = ({ tab }: Operation) => MODIFIERS[tab.session.browser.platform === "darwin" ? "command" : "control"];

/** In a list with several choices, a mere click would take back all others. */
async function isOneOfSeveral(action: Action, target: BrowserElementRef): Promise<boolean> {
  const question = "function () { return Boolean(this.closest?.('select')?.multiple); }";
  return (await action.callOn(target, question)).result?.value === true;
}

/** Moves the pointer to the element, and returns the place. */
async function pointAt(operation: Operation, action: Action, target: BrowserElementRef): Promise<Point> {
  const [point] = await Promise.all([action.pointOf(target, { isFree: true }), action.highlight(target)]);
  // Only now, since a list that is scrolled can use the element again for another row.
  await assertSameTarget(operation, target);
  await action.send(MOUSE, { type: "mouseMoved", ...point });
  return point;
}

/** Some controls only show up under the pointer, and can then lie above the element. */
export async function pointBeforePress(
  operation: Operation,
  action: Action,
  target: BrowserElementRef,
): Promise<Point> {
  await pointAt(operation, action, target);
  return (await action.pointNow(target)) ?? (await action.pointOf(target));
}

async function fillDate(action: Action, target: BrowserElementRef, text: string): Promise<void> {
  const reply = await action.callOn(target, buildBrowserFillFunction(text));
  const { ok, error } = (reply.result?.value ?? {}) as { ok?: boolean; error?: string };
  if (!ok) throw new Error(error ?? "目标字段已不可编辑，请重新观察页面后重试。");
}

async function focusField(action: Action, { backendNodeId, process }: BrowserElementRef): Promise<void> {
  await orGone(action.send("DOM.scrollIntoViewIfNeeded", { backendNodeId }, process));
  await action.send("DOM.focus", { backendNodeId }, process);
  const field = await readAxNode(action, { backendNodeId, process });
  if (!field || !isEditableAxNode(field)) throw new Error("目标字段已不可编辑，请重新观察页面后重试。");
  if (!hasState(field, "focused")) throw new Error("无法聚焦目标字段，请重新观察页面后重试。");
}

function describeTyping(text: string): string {
  return `输入 ${[...text].length} 个字符（已脱敏）`;
}
