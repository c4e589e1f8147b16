// TEMPORARY until the host brings the inside of its utility processes.
import type { Port } from "../host/host.ts";
import { createProcessLink, type Frame } from "../host/utility/process-link.ts";

export function connectToParent(onMessage: (value: unknown, ports: Port[]) => void): boolean {
  if (!process.send) return false;
  const link = createProcessLink("utility", (frame) => process.send?.(frame), onMessage);
  process.on("message", (frame) => link.receive(frame as Frame));
  process.on("disconnect", () => link.end());
  return true;
}
