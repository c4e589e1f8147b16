// Loads the modules of the core in parts. Loading blocks this process, and the browser needs answers meanwhile.
import { setImmediate } from "node:timers/promises";

/** Each of them also loads what it imports, unless an earlier one has done so. */
const PARTS = [
  () => import("zod/v4/core"),
  () => import("zod"),
  () => import("../lib/sessions/session-store.ts"),
  () => import("../lib/adapters/models/direct-requests.ts"),
  () => import("./start-context.ts"),
  () => import("../lib/orchestrator/query/query-prompts.ts"),
  () => import("../lib/delegation/connect-delegation.ts"),
  () => import("../lib/orchestrator/wiring.ts"),
  () => import("./connect-services.ts"),
  () => import("../ipc/personal.ts"),
  () => import("../ipc/index.ts"),
];

export async function loadCore(): Promise<typeof import("./run-core.ts")> {
  for (const load of PARTS) {
    await load();
    await setImmediate();
  }
  return import("./run-core.ts");
}
