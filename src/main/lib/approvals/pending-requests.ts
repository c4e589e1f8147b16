// The requests to the user that wait for an answer. Each of them settles exactly once: it is answered, aborted with its
// tool call, or cleared at the end of the run. In the last two cases `onUnanswered` is called, so that pages remove its
// card.
import type { PermissionDecision } from "@velmora/shared/types/agent-runtime.ts";
import type { AgentStreamPayload, VelmoraEvent } from "@velmora/shared/types/agent-stream.ts";
import { HALTED } from "@velmora/shared/utils/tool-results.ts";
import type { AgentServices } from "../run/contracts.ts";

interface RequestIdentity {
  requestId: string;
  sessionId: string;
}

interface Entry<Request, Context> {
  request: Request;
  context: Context;
  settle: (decision: PermissionDecision) => void;
}

export interface PendingRequestList<Request, Context> {
  ask(
    request: Request,
    context: Context,
    signal: AbortSignal | undefined,
    send: (request: Request) => void,
  ): Promise<PermissionDecision>;
  /** Removes the request from the list. The caller must then settle it. */
  take(requestId: string): Entry<Request, Context> | undefined;
  getPendingRequests(): Request[];
  clearSessionPending(sessionId: string): void;
}

const REQUEST_EVENTS: readonly string[] = [
  "ask_user_request",
  "permission_request",
  "exit_plan_mode_request",
] satisfies VelmoraEvent["type"][];

/** Whether an agent has just asked the person something. */
export function asksPerson(payload: AgentStreamPayload): boolean {
  return payload.kind === "velmora_event" && REQUEST_EVENTS.includes(payload.event.type);
}

/** The sessions whose agents wait for an answer from the person. */
export function listAskingSessions(
  services: Pick<AgentServices, "permissions" | "questions" | "plans">,
): ReadonlySet<string> {
  const { permissions, questions, plans } = services;
  return new Set(
    [permissions, questions, plans].flatMap((service) =>
      service.getPendingRequests().map(({ sessionId }) => sessionId),
    ),
  );
}

export function createPendingRequests<Request extends RequestIdentity, Context>(
  onUnanswered: (request: Request) => void,
): PendingRequestList<Request, Context> {
  const entries = new Map<string, Entry<Request, Context>>();

  const take = (requestId: string) => {
    const entry = entries.get(requestId);
    entries.delete(requestId);
    return entry;
  };
  const deny = (requestId: string, message: string) => {
    const entry = take(requestId);
    if (!entry) return;
    entry.settle({ behavior: "deny", message });
    onUnanswered(entry.request);
  };

  return {
    take,
    ask(request, context, signal, send) {
      if (signal?.aborted) return Promise.resolve({ behavior: "deny", message: HALTED.aborted });
      return new Promise((resolve) => {
        const onAbort = () => deny(request.requestId, HALTED.aborted);
        const settle = (decision: PermissionDecision) => {
          signal?.removeEventListener("abort", onAbort);
          resolve(decision);
        };
        entries.set(request.requestId, { request, context, settle });
        signal?.addEventListener("abort", onAbort, { once: true });
        send(request);
      });
    },
    getPendingRequests: () => [...entries.values()].map((entry) => entry.request),
    clearSessionPending(sessionId) {
      for (const { request } of [...entries.values()]) {
        if (request.sessionId === sessionId) deny(request.requestId, HALTED.sessionEnded);
      }
    },
  };
}
