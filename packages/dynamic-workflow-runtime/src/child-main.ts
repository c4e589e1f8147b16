// The sandbox process. It is written into the entry file as source text, so it can use nothing of this module.
import type * as Readline from "node:readline";
import type * as Vm from "node:vm";
import type { HostShim } from "./host-bootstrap.ts";
import type { SandboxPayload } from "./protocol.ts";

export interface ChildNeeds {
  vm: Pick<typeof Vm, "createContext" | "runInContext">;
  createInterface: typeof Readline.createInterface;
  input: NodeJS.ReadableStream;
  /** Writes to the standard output and gives the count of bytes. A stream would stay stuck after a stack overflow in it. */
  write(bytes: Uint8Array): number;
  payload: SandboxPayload;
  /** The source texts of the two functions. */
  hostBootstrap: string;
  streamsBootstrap: string;
}

export async function childMain(needs: ChildNeeds): Promise<void> {
  const { vm, createInterface, input, write, payload } = needs;
  const send = (line: string) => {
    // The line reader also breaks at these two, which JSON leaves as they are.
    let rest = Buffer.from(`${line.replaceAll("\u2028", "\\u2028").replaceAll("\u2029", "\\u2029")}\n`);
    while (rest.length > 0) rest = rest.subarray(write(rest));
  };
  // The global object has no prototype, because its `constructor` would let the script out of its context.
  const globals = Object.assign(Object.create(null), { __argsJson: JSON.stringify(payload.args ?? {}), __send: send });
  const context = vm.createContext(globals, { name: "workflow-sandbox" });
  const compile = (source: string, filename: string) =>
    vm.runInContext(`"use strict"; (${source}\n)`, context, { filename });

  const shim: HostShim = compile(needs.hostBootstrap, "workflow-bootstrap")();
  const checkStall: () => void = compile(needs.streamsBootstrap, "workflow-streams")(shim);
  let script: Parameters<HostShim["start"]>[0];
  try {
    script = compile(`async function (__host) {\n${payload.lowered}\n}`, "workflow-script");
  } catch (thrown) {
    const { name = "SyntaxError", message, stack } = thrown as Error;
    send(JSON.stringify({ kind: "complete", ok: false, error: { name, message, stack } }));
    return;
  }

  // A step may fail before the script awaits it. That isn't an error of this process.
  process.on("unhandledRejection", () => {});
  const goesOn = async () => {
    await new Promise((resolve) => setImmediate(resolve));
    checkStall();
    return !shim.isComplete();
  };
  shim.start(script);
  if (!(await goesOn())) return;
  // Handles one answer at a time. A replay brings several at once, and the script must take the same way as when they
  // came singly.
  const reader = createInterface({ input });
  for await (const line of reader) {
    if (line.trim()) shim.deliver(line);
    if (!(await goesOn())) break;
  }
  reader.close();
}
