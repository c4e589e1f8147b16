// Tells the person in the work itself that one of their servers is missing: else they would only wonder why the agent
// doesn't use it.
import { randomUUID } from "node:crypto";
import type { SDKSystemMessage } from "@velmora/shared/types/agent-message.ts";
import type { OrchestratorNeeds } from "../run-stages/order.ts";

/** What has been reported already, so that a work shows each reason once and not at every message. */
const told = new Set<string>();

export function tellOfUnavailableServer(
  { sessions, events }: Pick<OrchestratorNeeds, "sessions" | "events">,
  sessionId: string,
  server: string,
  reason: string,
): void {
  const key = JSON.stringify([sessionId, server, reason]);
  if (told.has(key)) return;
  told.add(key);
  const message: SDKSystemMessage = {
    type: "system",
    subtype: "server_unavailable",
    uuid: randomUUID(),
    message: `MCP 服务器“${server}”没有连上，这项工作暂时用不了它的工具：${reason}`,
    _createdAt: Date.now(),
  };
  sessions.appendSDKMessages(sessionId, [message]);
  events.emit(sessionId, { kind: "sdk_message", message });
}
