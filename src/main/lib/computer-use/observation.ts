// Reads windows, and converts the driver's results for the model.
import type { ToolResult } from "@velmora/shared/types/agent-runtime.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import type { Desktop } from "./desktop.ts";
import {
  type ComputerUseDriverResult,
  type DriverArguments,
  inModelWords,
  parseStructuredJson,
  readStructured,
} from "./driver.ts";
import type { ObservationFields } from "./tool-parameters.ts";

const DEFAULT_MAX_ELEMENTS = 240;
const DEFAULT_MAX_DEPTH = 25;
const VISUAL_FALLBACK = "控件树为空，已自动补充当前窗口截图；请使用这张截图定位，无需再次请求相同截图。";

/** A tool call that may use the desktop now. */
export interface Operation extends Desktop {
  /** The agent's session id, which the driver uses as well. */
  session: string;
  signal: AbortSignal;
}

export interface WindowAddress {
  pid: number;
  window_id: number;
  session: string;
}

/** The arguments for reading a window. This may fail, so tools call it before they act. */
export function observationArgs(fields: ObservationFields = {}, screenshotByDefault = false): DriverArguments {
  const { query, includeAccessibilityTree: withTree = true, maxElements, maxDepth } = fields;
  const withScreenshot = fields.includeScreenshot ?? (!withTree || screenshotByDefault);
  if (!withTree && !withScreenshot) throw new Error("截图和控件树不能同时关闭");
  return {
    query,
    include_screenshot: withScreenshot,
    include_accessibility_tree: withTree,
    tree_format: "both",
    max_elements: maxElements ?? DEFAULT_MAX_ELEMENTS,
    max_depth: maxDepth ?? DEFAULT_MAX_DEPTH,
  };
}

export async function observeWindow(
  { driver, signal }: Operation,
  window: WindowAddress,
  observation: DriverArguments,
): Promise<ToolResult> {
  const read = (change?: DriverArguments) =>
    driver.call("get_window_state", { ...window, ...observation, ...change }, signal);
  const wantsPicture = Boolean(observation.include_screenshot);
  // An observation without a picture would make the last one invalid, and the model may still point into it.
  const keepsPicture = !wantsPicture && pictured.get(driver) === addressKey(window);
  const state = await read(keepsPicture ? { include_screenshot: true } : {});
  const hasPicture = state.images.length > 0;
  if (hasPicture) pictured.set(driver, addressKey(window));
  else pictured.delete(driver);
  const isEmpty = !wantsPicture && hasEmptyTree(state);
  const first = driverResult(keepsPicture && !isEmpty ? { ...state, images: [] } : state);
  if (wantsPicture || hasPicture || !isEmpty) return first;
  const second = driverResult(
    await read({ include_screenshot: true, include_accessibility_tree: false, query: undefined }),
  );
  pictured.set(driver, addressKey(window));
  return {
    content: [...first.content, ...second.content, { type: "text", text: VISUAL_FALLBACK }],
    details: { ...(isRecord(second.details) && second.details), visualFallback: true },
  };
}

/** The window of which the model has a picture that is still valid. */
const pictured = new WeakMap<object, string>();

const addressKey = ({ session, pid, window_id }: WindowAddress) => `${session} ${pid} ${window_id}`;

function hasEmptyTree(state: ComputerUseDriverResult): boolean {
  const { degraded_reason, total_element_count, element_count } = parseStructuredJson(state);
  return String(degraded_reason).startsWith("ax_tree_empty") && (total_element_count ?? element_count) === 0;
}

/**
 * If the window can't be read, the call still succeeds: the action has happened, and the model would otherwise repeat
 * it.
 */
export async function appendObservation(
  operation: Operation,
  action: ToolResult,
  window: WindowAddress,
  observation: DriverArguments,
): Promise<ToolResult & { details: object }> {
  try {
    const { content, details } = await observeWindow(operation, window, observation);
    return { content: [...action.content, ...content], details: { action: action.details, observation: details } };
  } catch (error) {
    const observationError = errorMessage(error);
    const text = `动作已执行，但后续观察失败：${observationError}。不要重复该动作；先用 ComputerObserve 核实当前状态。`;
    return {
      content: [...action.content, { type: "text", text }],
      details: { action: action.details, observationError },
    };
  }
}

export function jsonResult(value: object): ToolResult {
  return { content: [{ type: "text", text: JSON.stringify(value, null, 2) }], details: value };
}

export function driverResult(result: ComputerUseDriverResult): ToolResult {
  const structured = readStructured(result);
  const text = inModelWords(isRecord(structured) ? describeStructured(result.text, structured) : result.text);
  const images = result.images.map(({ dataBase64: data, mimeType }) => ({ type: "image" as const, data, mimeType }));
  return { content: text ? [{ type: "text", text }, ...images] : images, details: structured ?? result.rawJson };
}

/** Only adds the elements' tokens, since the driver's text already contains the rest. */
function describeStructured(text: string, structured: Record<string, unknown>): string {
  if (!text) return JSON.stringify(structured);
  const { tree_markdown: _tree, elements, ...rest } = structured;
  if (!Array.isArray(elements)) return text;
  const element_tokens = elements.filter(isRecord).map(({ element_index, element_token, enabled, selected }) => ({
    element_index,
    element_token,
    enabled,
    selected,
  }));
  return `${text}\n${JSON.stringify({ ...rest, element_tokens })}`;
}
