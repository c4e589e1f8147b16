// The computer-use driver as the core sees it: an outside component with a native part, which reads and operates windows.
import { isRecord } from "@velmora/shared/utils/is-record.ts";

/** The only tools of the driver that are ever called. It has many more, and no model may name one. */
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

/** Members without a value are left out. */
export type DriverArguments = Record<string, unknown>;

export interface ComputerUseDriverResult {
  isError: boolean;
  text: string;
  errorCode?: string;
  structuredJson?: string;
  /** Counts only where there is no structured result. */
  rawJson?: unknown;
  images: { dataBase64: string; mimeType: string }[];
}

export interface MacOsPermissions {
  accessibility: boolean;
  screenRecording: boolean;
}

/** The loaded component. It holds one driver at most. */
export interface DriverModule {
  readPermissions(): Promise<MacOsPermissions>;
  requestPermissions(): Promise<void>;
  /** Gives the driver's version. */
  createDriver(): Promise<string>;
  /** A refusal is a result. Over only when the driver has stopped acting, also after `signal` has fired. */
  callTool(tool: DriverTool, args: DriverArguments, signal?: AbortSignal): Promise<ComputerUseDriverResult>;
  /** Ends the driver and the module. */
  shutdown(): Promise<void>;
  /** Settles when the module can no longer be used, for whatever reason. */
  ended: Promise<void>;
}

/** Undefined when there is none, or it is no JSON. */
export function readStructured({ structuredJson }: ComputerUseDriverResult): unknown {
  try {
    return structuredJson === undefined ? undefined : JSON.parse(structuredJson);
  } catch {
    return undefined;
  }
}

export function parseStructuredJson(result: ComputerUseDriverResult): Record<string, unknown> {
  const structured = readStructured(result);
  return isRecord(structured) ? structured : {};
}

/** The records in a list of the structured result. */
export function listIn(result: ComputerUseDriverResult, name: string): Record<string, unknown>[] {
  const list = parseStructuredJson(result)[name];
  return Array.isArray(list) ? list.filter(isRecord) : [];
}
