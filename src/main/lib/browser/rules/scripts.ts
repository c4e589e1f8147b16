// Builds the code that runs in pages. In the program's own scripts, selectors and texts are passed as JSON data and can
// never become code. Only the agent's own script is code, and both its length and that of its result are limited.
import { placeCells, SAME_AS_ABOVE } from "@velmora/shared/utils/joined-cells.ts";
import { raisedText } from "@velmora/shared/utils/raised-text.ts";
import { MAX_BROWSER_TEXT_LENGTH } from "./keys.ts";
import type {
  BrowserDomActionInput,
  BrowserExtractInput,
  BrowserScrollInput,
  BrowserSelectOptionInput,
  BrowserWaitCondition,
  PointWish,
} from "./script-inputs.ts";

const BROWSER_DOM_ACTIONS = ["focus", "fill", "click", "inspect"];
const LIMITS = { selector: 1000, script: 20_000, scroll: 50_000, extract: 50_000, result: 64_000 };

// Imported at run time only, because the core's types don't include those of pages.
const inPage = await import(new URL("scripts.page.ts", import.meta.url).href);
const { findClickPoint } = await import(new URL("click-point.page.ts", import.meta.url).href);
const sorting = await import(new URL("sorting.page.ts", import.meta.url).href);

export function buildBrowserDomActionExpression(input: BrowserDomActionInput): string {
  assertBrowserDomAction(input);
  return call(inPage.actOnElement, input);
}

export function buildBrowserScrollExpression(input: BrowserScrollInput): string {
  assertBrowserScroll(input);
  return call(inPage.scrollTarget, input);
}

export function buildBrowserExtractExpression(input: BrowserExtractInput): string {
  assertBrowserExtract(input);
  const payload = serializePayload({ ...input, maxChars: Math.floor(input.maxChars ?? LIMITS.extract) });
  const rules = `{ placeCells: ${placeCells}, raisedText: ${raisedText}, sameAsAbove: "${SAME_AS_ABOVE}" }`;
  return `(${inPage.extractContent})(${payload}, ${inPage.findElement}, ${rules})`;
}

export function buildBrowserSelectOptionExpression(input: BrowserSelectOptionInput): string {
  assertSelector(input.selector, true);
  assertBrowserOption(input);
  return call(inPage.chooseOption, input);
}

/** To be called on the select element. */
export function buildBrowserSelectOptionFunction(input: BrowserSelectOptionInput): string {
  assertBrowserOption(input);
  return `function () { return (${inPage.chooseOption})(${serializePayload(input)}, () => this); }`;
}

/** To be called on the field. */
export function buildBrowserFillFunction(text: string): string {
  const input = serializePayload({ action: "fill", text });
  return `function () { return (${inPage.actOnElement})(${input}, () => this); }`;
}

export function buildBrowserWaitExpression(condition: BrowserWaitCondition): string {
  return call(inPage.isConditionMet, condition);
}

/** To be called on a node. */
export function buildBrowserPointFunction(wish: PointWish): string {
  return `function () { return (${findClickPoint}).call(this, ${serializePayload(wish)}); }`;
}

/** To be called on the node on which another one is dropped, which it gets. */
export function buildBrowserSortFunction(name: "findDropPoint" | "tellOrder"): string {
  return `function (dragged) { return (${sorting[name]}).call(this, dragged, ${sorting.findEntries}); }`;
}

/** To be called on a control. */
export function buildBrowserListedFunction(): string {
  return `function () { return (${inPage.isListed}).call(this); }`;
}

export function buildBrowserTypingObstacleExpression(): string {
  return `(${inPage.findTypingObstacle})(${inPage.findFocused})`;
}

export function buildBrowserJoinsLinesExpression(): string {
  return `(${inPage.joinsLines})(${inPage.findFocused})`;
}

/** Resolves when the document hasn't changed for a moment. */
export function buildBrowserQuietExpression(): string {
  return `(${inPage.becomeQuiet})()`;
}

function call(script: unknown, input: object): string {
  return `(${script})(${serializePayload(input)}, ${inPage.findElement})`;
}

function serializePayload(value: object): string {
  return JSON.stringify(value).replaceAll("\u2028", "\\u2028").replaceAll("\u2029", "\\u2029");
}

// --- Checks ----------------------------------------------------------------------------------------------------------

export function assertBrowserScript(script: string): void {
  if (!script.trim()) throw new Error("JavaScript 不能为空。");
  if (script.length > LIMITS.script) throw new Error(`JavaScript 不能超过 ${LIMITS.script} 个字符。`);
}

function assertBrowserDomAction({ action, selector, text }: BrowserDomActionInput): void {
  if (!BROWSER_DOM_ACTIONS.includes(action)) throw new Error("不支持的 DOM 操作。");
  assertSelector(selector, true);
  if (action === "fill" && typeof text !== "string") throw new Error("fill 操作需要 text。");
  if (text && text.length > MAX_BROWSER_TEXT_LENGTH) {
    throw new Error(`输入文本不能超过 ${MAX_BROWSER_TEXT_LENGTH} 个字符。`);
  }
}

function assertBrowserScroll({ selector, deltaY, position }: BrowserScrollInput): void {
  assertSelector(selector);
  if (deltaY !== undefined && position !== undefined) throw new Error("滚动只能指定 deltaY 或 position 其中之一。");
  if (deltaY === undefined && position === undefined) throw new Error("滚动需要指定 deltaY 或 position。");
  if (deltaY !== undefined && !(Math.abs(deltaY) <= LIMITS.scroll)) {
    throw new Error(`deltaY 必须是绝对值不超过 ${LIMITS.scroll} 的有限数字。`);
  }
  if (position !== undefined && position !== "top" && position !== "bottom") throw new Error("不支持的滚动位置。");
}

function assertBrowserExtract({ selector, format, maxChars = LIMITS.extract }: BrowserExtractInput): void {
  assertSelector(selector);
  if (format !== "text" && format !== "markdown") throw new Error("抽取格式必须是 text 或 markdown。");
  if (!(maxChars >= 1 && maxChars <= LIMITS.extract)) {
    throw new Error(`maxChars 必须是 1 到 ${LIMITS.extract} 的有限数字。`);
  }
}

function assertBrowserOption({ value, label, index }: BrowserSelectOptionInput): void {
  if ([value, label, index].filter((given) => given !== undefined).length !== 1) {
    throw new Error("下拉选择必须且只能指定 value、label 或 index 其中之一。");
  }
  if (index !== undefined && !(Number.isInteger(index) && index >= 0)) throw new Error("index 必须是非负整数。");
}

function assertSelector(selector = "", isRequired = false): void {
  if (isRequired && !selector.trim()) throw new Error("CSS selector 不能为空。");
  if (selector.length > LIMITS.selector) throw new Error(`CSS selector 不能超过 ${LIMITS.selector} 个字符。`);
}

// --- Results ---------------------------------------------------------------------------------------------------------

export interface EvaluationReply {
  result?: { type?: string; description?: string; value?: unknown };
  exceptionDetails?: { text?: string; exception?: string | { value?: unknown; description?: string } };
}

export function normalizeBrowserScriptResult(value: unknown): unknown {
  try {
    const text = JSON.stringify(value) ?? "null";
    if (text.length <= LIMITS.result) return JSON.parse(text);
    return { truncated: true, preview: text.slice(0, LIMITS.result), totalChars: text.length };
  } catch {
    // The value can't be written as JSON.
    return String(value).slice(0, LIMITS.result);
  }
}

/** Says who speaks, since a page can throw any text. */
const IN_PAGE = "网页里的脚本报错：";

export function describeBrowserScriptException({ exceptionDetails }: EvaluationReply): string {
  const { exception, text } = exceptionDetails ?? {};
  const thrown = typeof exception === "string" ? exception : exception?.value;
  if (typeof thrown === "string" && thrown.trim()) return `${IN_PAGE}${thrown.trim()}`;
  // The text of an `Error` is often only "Uncaught". Its description contains the reason, followed by the stack.
  const reason = typeof exception === "string" ? "" : (exception?.description?.split("\n")[0] ?? "");
  const told = text?.includes(reason) ? text : `${text ?? ""} ${reason}`;
  return told.trim() ? `${IN_PAGE}${told.trim().slice(0, LIMITS.result)}` : "页面 JavaScript 执行失败。";
}
