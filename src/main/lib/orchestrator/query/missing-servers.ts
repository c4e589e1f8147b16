// Tells the person in the session itself that some of their servers are missing: else they would only wonder why the
// agent doesn't use them.
import { randomUUID } from "node:crypto";
import type { SDKSystemMessage } from "@velmora/shared/types/agent-message.ts";
import type { MissingServer } from "../../run/run-needs.ts";
import type { OrchestratorNeeds } from "../run-stages/order.ts";

/**
 * What the last run of each session had to do without, so that the person isn't told the same at every message. A
 * server that was there in between is named again.
 */
const missingInLastRun = new Map<string, ReadonlySet<string>>();

export function tellOfMissingServers(
  { sessions, events }: Pick<OrchestratorNeeds, "sessions" | "events">,
  sessionId: string,
  missing: readonly MissingServer[],
): void {
  const known = missingInLastRun.get(sessionId);
  const nameOf = ({ server, reason, wantsSignIn }: MissingServer) =>
    JSON.stringify([server, wantsSignIn ? "sign-in" : reason]);
  if (missing.length > 0) missingInLastRun.set(sessionId, new Set(missing.map(nameOf)));
  else missingInLastRun.delete(sessionId);
  const messages = missing.filter((each) => !known?.has(nameOf(each))).map(toMessage);
  if (messages.length === 0) return;
  sessions.appendSDKMessages(sessionId, messages);
  for (const message of messages) events.emit(sessionId, { kind: "sdk_message", message });
}

function toMessage({ server, reason, wantsSignIn }: MissingServer): SDKSystemMessage {
  return {
    type: "system",
    subtype: "server_unavailable",
    uuid: randomUUID(),
    message: `MCP 服务器“${server}”没有连上，这项工作暂时用不了它的工具：${reason}`,
    ...(wantsSignIn && { sign_in_to: server }),
    _createdAt: Date.now(),
  };
}
