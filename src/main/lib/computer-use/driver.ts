// The interface of the driver, an external component with native code that reads and controls windows.
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { parseJson } from "@velmora/shared/utils/parse-json.ts";

/** The only tools of the driver that are called. It has many more, which models can't use. */
export type DriverTool =
  | "start_session"
  | "end_session"
  | "list_apps"
  | "launch_app"
  | "list_windows"
  | "get_window_state"
  | "click"
  | "type_text"
  | "set_value"
  | "press_key"
  | "hotkey"
  | "scroll";

/** Members with the value undefined are left out. */
export type DriverArguments = Record<string, unknown>;

export interface ComputerUseDriverResult {
  isError: boolean;
  text: string;
  errorCode?: string;
  structuredJson?: string;
  /** Only used if there is no structured result. */
  rawJson?: unknown;
  images: { dataBase64: string; mimeType: string }[];
}

export interface MacOsPermissions {
  accessibility: boolean;
  screenRecording: boolean;
}

/** The loaded component, which can have one driver. */
export interface DriverModule {
  readPermissions(): Promise<MacOsPermissions>;
  requestPermissions(): Promise<void>;
  /** Returns the driver's version. */
  createDriver(): Promise<string>;
  /**
   * If the driver refuses, that is a result. Resolves only when the driver has stopped acting, even if `signal` has
   * fired.
   */
  callTool(tool: DriverTool, args: DriverArguments, signal?: AbortSignal): Promise<ComputerUseDriverResult>;
  /** Ends the driver and the module. */
  shutdown(): Promise<void>;
  /** Resolves when the module can't be used any more, for any reason. */
  ended: Promise<void>;
}

/** The driver's advice names its own tools and arguments. The model has others. */
const MODEL_WORDS: Readonly<Record<string, string>> = {
  get_window_state: "ComputerObserve",
  list_windows: "ComputerListWindows",
  list_apps: "ComputerListApps",
  launch_app: "ComputerOpenApp",
  type_text: "ComputerType",
  set_value: 'ComputerType (mode "replace")',
  press_key: "ComputerPress",
  delivery_mode: "deliveryMode",
  include_screenshot: "includeScreenshot",
};
const DRIVER_WORDS = new RegExp(`\\b(?:${Object.keys(MODEL_WORDS).join("|")})\\b`, "g");

export function inModelWords(text: string): string {
  return text.replace(DRIVER_WORDS, (word) => MODEL_WORDS[word]!);
}

/** Undefined if there is no structured result or it isn't JSON. */
export function readStructured({ structuredJson }: ComputerUseDriverResult): unknown {
  return structuredJson === undefined ? undefined : parseJson(structuredJson);
}

export function parseStructuredJson(result: ComputerUseDriverResult): Record<string, unknown> {
  const structured = readStructured(result);
  return isRecord(structured) ? structured : {};
}

/** Returns the objects in a list of the structured result. */
export function listIn(result: ComputerUseDriverResult, name: string): Record<string, unknown>[] {
  const list = parseStructuredJson(result)[name];
  return Array.isArray(list) ? list.filter(isRecord) : [];
}
