// The process that holds the driver: a fault in its native code ends this process, and not the program.
import * as component from "@trycua/cua-driver";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { connectToParent } from "../../../host/utility/parent.ts";
import type { ComputerUseDriverResult, DriverArguments, DriverTool } from "./driver.ts";
import type { DriverOrder, DriverReply, DriverRequest } from "./driver-client.ts";

/** What follows the count would hide the snapshot from `screenshot-pruning.ts`. */
const HEADER = /^(window_id=\d+ pid=\d+ elements=\d+)[^\r\n]*/;

/** An abort only makes the driver stop waiting: its input goes on. These are over in a moment, and are left to end. */
const SHORT_INPUTS: readonly DriverTool[] = ["click", "set_value", "press_key", "hotkey", "scroll"];

let driver: ReturnType<typeof component.CuaDriver.create> | undefined;
/** By tool. The driver refuses every other argument, and each system's has different ones. */
let knownArguments = new Map<string, string[]>();
const running = new Map<number, AbortController>();

const parent = connectToParent(async (value) => {
  const { id, order } = value as DriverRequest;
  if (order.kind === "abort") return running.get(id)?.abort();
  const stop = new AbortController();
  running.set(id, stop);
  const outcome = await carryOut(order, stop.signal).then(
    (result) => ({ result }),
    (error) => ({ error: errorMessage(error) }),
  );
  running.delete(id);
  parent?.post({ id, ...outcome } satisfies DriverReply);
});

async function carryOut(order: DriverOrder, signal: AbortSignal): Promise<unknown> {
  switch (order.kind) {
    case "read-permissions":
      return component.currentMacOsPermissionStatus();
    case "request-permissions":
      return component.requestMacOsPermissions();
    case "create":
      return create();
    case "call":
      return call(order.tool, order.args, signal);
    case "shutdown":
      return shutdown();
  }
}

async function create(): Promise<string> {
  driver = component.CuaDriver.create({ claudeCodeCompatibility: false });
  const { tools }: { tools: { name: string; inputSchema: { properties?: object } }[] } = JSON.parse(
    await driver.listToolsJson(),
  );
  knownArguments = new Map(tools.map(({ name, inputSchema }) => [name, Object.keys(inputSchema.properties ?? {})]));
  return (await driver.metadata()).driverVersion;
}

async function call(tool: DriverTool, args: DriverArguments, signal: AbortSignal): Promise<ComputerUseDriverResult> {
  const known = Object.entries(args).filter(([name]) => knownArguments.get(tool)?.includes(name));
  const result = await driver!
    .callTool(tool, JSON.stringify(Object.fromEntries(known)), SHORT_INPUTS.includes(tool) ? undefined : { signal })
    // Nothing tells whether it has stopped typing. Left without an answer, the core ends this process.
    .catch((error) => (tool === "type_text" && signal.aborted ? new Promise<never>(() => {}) : Promise.reject(error)));
  const { isError, text, errorCode, structuredJson, rawJson, images } = result;
  return {
    isError,
    text: text.replace(HEADER, "$1"),
    errorCode,
    structuredJson,
    // It would carry every screenshot a second time.
    rawJson: structuredJson === undefined ? rawJson : undefined,
    images,
  };
}

async function shutdown(): Promise<void> {
  try {
    await driver?.shutdown();
  } finally {
    if (driver && component.CuaDriver.instanceOf(driver)) driver.uniffiDestroy();
    // By itself, so that the applications it has opened stay.
    process.exit();
  }
}
