// Keeps a scripted run active until the test lets it continue, regardless of the machine's speed.
import { randomUUID } from "node:crypto";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { TestStep } from "../../services/local/test-control.ts";
import type { App } from "./index.ts";

export interface Gate {
  /** For a step of the script: a command that ends when the gate is opened. */
  tools: TestStep["tools"];
  open(): void;
}

export function createGate(app: App): Gate {
  const sign = join(app.dataRoot, `gate-${randomUUID()}`);
  return {
    tools: [{ name: "bash", args: { command: `until [ -e "${sign}" ]; do sleep 0.1; done` } }],
    open: () => writeFileSync(sign, ""),
  };
}
