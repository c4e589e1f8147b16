// Lets the agent use a page like a person: with the pointer, the keyboard and by choosing files.
import { setTimeout as pause } from "node:timers/promises";
import type { BrowserState } from "@velmora/shared/types/managed-browser.ts";
import { type Action, beginAction } from "./action.ts";
import { cdp } from "./cdp.ts";
import type { AgentCall, Browser, BrowserElementRef } from "./model.ts";
import { inAgentTab, type Turn } from "./queue.ts";
import { assertTextLength, parseBrowserPressAction } from "./rules/keys.ts";
import { type AxNode, axPropertyBoolean, isEditableAxNode } from "./rules/observation.ts";
import type { BrowserWaitCondition } from "./rules/script-inputs.ts";
import { assertUploadPaths } from "./rules/uploads.ts";
import { buildState, trace } from "./state.ts";
import { assertWaitCondition, waitForCondition } from "./waiting.ts";

const MOUSE = "Input.dispatchMouseEvent";
const KEY = "Input.dispatchKeyEvent";
const PRESS = { type: "mousePressed", button: "left", clickCount: 1 };
const RELEASE = { ...PRESS, type: "mouseReleased" };
const MODIFIERS = { control: 2, command: 4 };

export async function click(browser: Browser, sessionId: string, ref: string, call: AgentCall = {}) {
  return perform(browser, sessionId, call, "click", (turn) => clickRef(turn, ref));
}

/** Clicks and waits for the effect, without any other operation of the tab in between. */
export async function act(
  browser: Browser,
  sessionId: string,
  { ref, condition, timeoutMs }: { ref: string; condition?: BrowserWaitCondition; timeoutMs?: number },
  call: AgentCall = {},
) {
  if (condition) assertWaitCondition(condition, timeoutMs);
  return inAgentTab(browser, sessionId, call, async (turn) => {
    const { tab } = turn;
    trace(tab, "click", await clickRef(turn, ref), "dispatched");
    const wait = condition ? await waitForCondition(turn, condition, timeoutMs) : null;
    const summary = condition ? `点击后等待${condition.kind}条件` : "点击操作";
    trace(tab, "act", summary, wait?.matched === false ? "failed" : "verified");
    return { state: buildState(tab.session), wait };
  });
}

export async function hover(browser: Browser, sessionId: string, ref: string, call: AgentCall = {}) {
  return perform(browser, sessionId, call, "hover", async (turn) => {
    const action = beginAction(turn);
    const target = action.resolve(ref);
    await action.send(MOUSE, { type: "mouseMoved", ...(await pointAt(action, target)) });
    return `悬停 ${target.label}`;
  });
}

const DRAG_MOVES = 3;
const DRAG_PAUSE_MS = 80;

export async function drag(browser: Browser, sessionId: string, from: string, to: string, call: AgentCall = {}) {
  if (!from || !to) throw new Error("拖拽需要源元素和目标元素。");
  if (from === to) throw new Error("拖拽源元素和目标元素不能相同。");
  return perform(browser, sessionId, call, "drag", async (turn) => {
    const action = beginAction(turn);
    const [source, target] = [action.resolve(from), action.resolve(to)];
    const start = await pointAt(action, source);
    await action.send(MOUSE, { ...PRESS, ...start });
    try {
      const end = await action.centerOf(target);
      // The page begins to drag at the first move. If the button is released before the target has accepted it, nothing
      // is dropped.
      for (let move = 0; move < DRAG_MOVES; move++) {
        await action.send(MOUSE, { type: "mouseMoved", button: "left", buttons: 1, ...end });
        await pause(DRAG_PAUSE_MS);
      }
      await action.send(MOUSE, { ...RELEASE, ...end });
    } catch (error) {
      // Releases the button, so that it doesn't stay pressed in the page. The first error is the one that is reported.
      await cdp({ tab: turn.tab }, MOUSE, { ...RELEASE, ...start }).catch(() => {});
      throw error;
    }
    return `从 ${source.label} 拖拽到 ${target.label}`;
  });
}

export async function fill(browser: Browser, sessionId: string, ref: string, text: string, call: AgentCall = {}) {
  assertTextLength(text);
  return perform(browser, sessionId, call, "fill", async (turn) => {
    const action = beginAction(turn);
    const target = action.resolve(ref);
    if (!target.editable) {
      throw new Error("目标元素不是可编辑字段，请重新观察后选择 input、textarea 或 contenteditable。");
    }
    await action.highlight(target);
    await focusField(action, target);
    const modifiers = browser.platform === "darwin" ? MODIFIERS.command : MODIFIERS.control;
    const selectAll = { key: "a", code: "KeyA", windowsVirtualKeyCode: 65, modifiers };
    // Without the key's code, nothing is selected. On macOS, the command is needed too.
    await action.send(KEY, { ...selectAll, type: "keyDown", commands: ["selectAll"] });
    await action.send(KEY, { ...selectAll, type: "keyUp" });
    await action.send("Input.insertText", { text });
    return `在 ${target.label} ${describeTyping(text)}`;
  });
}

/** Presses a key, which goes to the focused element of the present document. */
export async function press(browser: Browser, sessionId: string, input: string, call: AgentCall = {}) {
  const pressed = parseBrowserPressAction(input);
  return perform(browser, sessionId, call, "press", async (turn) => {
    if (pressed.kind === "text") {
      await cdp(turn, "Input.insertText", { text: pressed.text });
      return describeTyping(pressed.text);
    }
    const { kind: _, ...key } = pressed;
    await cdp(turn, KEY, { ...key, type: "rawKeyDown" });
    // Forms are only sent, and new lines only added, if the character is sent as well as the key.
    if (key.key === "Enter") await cdp(turn, KEY, { ...key, type: "char", text: "\r" });
    await cdp(turn, KEY, { ...key, type: "keyUp" });
    return `按下 ${key.key}`;
  });
}

/** Chooses the files, but doesn't send the form. */
export async function upload(browser: Browser, sessionId: string, ref: string, paths: string[], call: AgentCall = {}) {
  return perform(browser, sessionId, call, "upload", async (turn) => {
    const action = beginAction(turn);
    const target = action.resolve(ref);
    const { backendNodeId } = target;
    const files = await assertUploadPaths(browser.configs.get(sessionId).allowedRoots, paths);
    const { node } = await action.send<{ node: DomNode }>("DOM.describeNode", { backendNodeId, depth: 0 });
    if (!isFileInput(node)) throw new Error("目标不是 file input，请先重新观察页面并选择文件上传控件。");
    await action.highlight(target);
    await action.send("DOM.setFileInputFiles", { files, backendNodeId });
    return `已选择 ${files.length} 个上传文件（文件名已脱敏）`;
  });
}

/** `steps` returns the text for the trace. It isn't known whether the page has reacted to them. */
function perform(
  browser: Browser,
  sessionId: string,
  call: AgentCall,
  name: string,
  steps: (turn: Turn) => Promise<string>,
): Promise<BrowserState> {
  return inAgentTab(browser, sessionId, call, async (turn) => {
    trace(turn.tab, name, await steps(turn), "dispatched");
    return buildState(turn.tab.session);
  });
}

async function clickRef(turn: Turn, ref: string): Promise<string> {
  const action = beginAction(turn);
  const target = action.resolve(ref);
  const center = await pointAt(action, target);
  await action.send(MOUSE, { ...PRESS, ...center });
  await action.send(MOUSE, { ...RELEASE, ...center });
  return `点击 ${target.label}`;
}

async function pointAt(action: Action, target: BrowserElementRef) {
  const center = await action.centerOf(target);
  await action.highlight(target);
  return center;
}

async function focusField(action: Action, { backendNodeId }: BrowserElementRef): Promise<void> {
  await action.send("DOM.scrollIntoViewIfNeeded", { backendNodeId });
  await action.send("DOM.focus", { backendNodeId });
  const query = { backendNodeId, fetchRelatives: false };
  const { nodes } = await action.send<{ nodes?: AxNode[] }>("Accessibility.getPartialAXTree", query);
  const field = nodes?.find((node) => node.backendDOMNodeId === backendNodeId);
  if (!field || !isEditableAxNode(field)) throw new Error("目标字段已不可编辑，请重新观察页面后重试。");
  if (!axPropertyBoolean(field, "focused")) throw new Error("无法聚焦目标字段，请重新观察页面后重试。");
}

function describeTyping(text: string): string {
  return `输入 ${[...text].length} 个字符（已脱敏）`;
}

interface DomNode {
  nodeName: string;
  /** Names and values in turn. */
  attributes?: string[];
}

function isFileInput({ nodeName, attributes = [] }: DomNode): boolean {
  const type = attributes.find((_, index) => index % 2 === 1 && attributes[index - 1] === "type");
  return nodeName.toLowerCase() === "input" && type?.toLowerCase() === "file";
}
