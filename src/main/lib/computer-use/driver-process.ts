// The process of the driver. If its native code crashes, only this process ends, and not the program.
import * as component from "@trycua/cua-driver";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { connectToParent } from "../../../host/utility/parent.ts";
import type { ComputerUseDriverResult, DriverArguments, DriverTool } from "./driver.ts";
import type { DriverReply, DriverRequest, DriverWork } from "./driver-client.ts";

/** The rest of the line is removed, because `screenshot-pruning.ts` would not recognise it. */
const HEADER = /^(window_id=\d+ pid=\d+ elements=\d+)[^\r\n]*/;

/**
 * After an abort, the driver no longer waits, but its input goes on. These take only a moment, so they aren't aborted.
 */
const SHORT_INPUTS: readonly DriverTool[] = ["click", "set_value", "press_key", "hotkey", "scroll"];

let driver: ReturnType<typeof component.CuaDriver.create> | undefined;
/** The arguments of each tool. They differ between systems, and the driver refuses all others. */
let knownArguments = new Map<string, string[]>();
const running = new Map<number, AbortController>();

const work: DriverWork = {
  load: async () => {},
  readPermissions: async () => component.currentMacOsPermissionStatus(),
  requestPermissions: async () => void component.requestMacOsPermissions(),
  createDriver: create,
  callTool: call,
  shutdown,
};

const parent = connectToParent(async (value) => {
  const request = value as DriverRequest;
  const { id } = request;
  if (request.name === "abort") return running.get(id)?.abort();
  const stop = new AbortController();
  running.set(id, stop);
  const carryOut = work[request.name] as (...args: unknown[]) => Promise<unknown>;
  const outcome = await carryOut(...request.args, stop.signal).then(
    (result) => ({ result }),
    (error) => ({ error: errorMessage(error) }),
  );
  running.delete(id);
  parent?.post({ id, ...outcome } satisfies DriverReply);
});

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
    // Nobody knows whether the driver has stopped typing. So there is no answer, and the core then ends this process.
    .catch((error) => (tool === "type_text" && signal.aborted ? new Promise<never>(() => {}) : Promise.reject(error)));
  const { isError, text, errorCode, structuredJson, rawJson, images } = result;
  return {
    isError,
    text: text.replace(HEADER, "$1"),
    errorCode,
    structuredJson,
    // Left out if there is a structured result, since it would contain every screenshot a second time.
    rawJson: structuredJson === undefined ? rawJson : undefined,
    images,
  };
}

async function shutdown(): Promise<void> {
  try {
    await driver?.shutdown();
  } finally {
    if (driver && component.CuaDriver.instanceOf(driver)) driver.uniffiDestroy();
    // The process ends itself, so that the applications that it has opened stay open.
    process.exit();
  }
}
