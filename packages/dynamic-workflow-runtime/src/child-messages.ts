// Turns the lines of the sandbox into calls of the engine, and the engine's answers into lines.
import type { WorkflowEngine } from "@velmora/dynamic-workflow/engine/engine.ts";
import { WorkflowError, type WorkflowErrorCode } from "@velmora/dynamic-workflow/engine/errors.ts";
import type {
  SandboxEvent,
  SandboxRequest,
  WireError,
  WorkflowSandboxMessage,
  WorkflowSandboxResponse,
} from "./protocol.ts";

/**
 * When a script ends, steps that are still running are dropped, such as the slower one of a race. If the script has
 * waited for none at all, it has done nothing, and this is reported.
 */
const NOTHING_AWAITED = "脚本没有等任何一个步骤交付就结束了。每次 ask，以及调用它的函数，都要用 await 等待。";

/** The handler never throws: a line that the engine can't take fails the run. */
export function createMessageHandler(
  engine: WorkflowEngine,
  respond: (response: WorkflowSandboxResponse) => void,
): (message: WorkflowSandboxMessage | null) => void {
  const actorIds = new Map<string, string>();
  let hasAsked = false;
  let hasAnswered = false;

  function handleRequest(request: SandboxRequest): Promise<unknown> {
    const { siteId } = request;
    const refuse = (...error: ConstructorParameters<typeof WorkflowError>) =>
      Promise.reject(new WorkflowError(...error));
    switch (request.type) {
      case "ask": {
        const actorId = actorIds.get(request.actor);
        if (actorId === undefined) return refuse("UnknownActor", `Unknown subagent handle: ${request.actor}`);
        hasAsked = true;
        return engine.ask(siteId, actorId, String(request.instructions ?? ""));
      }
      case "world-read":
        return engine.worldRead(siteId, request.op ?? "read", request.args ?? []);
      case "hole":
        return engine.hole(siteId, request.name ?? "", request.prompt);
      case "publish-artifact":
        if (request.artifactOp) return engine.publishArtifact(siteId, request.artifactOp, request.args ?? []);
        return refuse("DriverError", `publish-artifact request is missing artifactOp (site ${siteId})`);
    }
  }

  function handleEvent(event: SandboxEvent): void {
    if (event.type === "report") engine.report(event.siteId, event.item, event.artifactId);
    else if (event.type === "declare-artifact") engine.declareArtifact(event.siteId, event.op, event.args);
    else if (event.type === "phase-entered") engine.enterPhase(event.name);
    else engine.log(event.message);
  }

  function handle(message: WorkflowSandboxMessage): void {
    if (message.kind === "create-actor") {
      // Checked here because a name may come from `args`, whose values aren't known when the script is compiled.
      const name = typeof message.name === "string" ? message.name : undefined;
      actorIds.set(message.localId, engine.createActor(message.siteId, name, message.persona));
    } else if (message.kind === "request") {
      const { id } = message;
      const answer = (response: WorkflowSandboxResponse) => {
        hasAnswered = true;
        respond(response);
      };
      handleRequest(message).then(
        (value) => answer({ kind: "response", id, ok: true, value }),
        (error) => answer({ kind: "response", id, ok: false, error: toWireError(error) }),
      );
    } else if (message.kind === "event") handleEvent(message);
    else if (message.kind === "complete") {
      if (message.ok && hasAsked && !hasAnswered) engine.fail(new WorkflowError("DriverError", NOTHING_AWAITED));
      else if (message.ok) engine.complete(message.value);
      else engine.fail(scriptFailure(message.error));
    }
  }

  return (message) => {
    if (!message) return;
    try {
      handle(message);
    } catch (error) {
      const text = message.kind === "create-actor" ? `createActor failed at site ${message.siteId}` : textOf(error);
      engine.fail(WorkflowError.from(error, text));
    }
  };
}

/** The error codes that the card of a run explains. Others aren't passed on. */
const EXPLAINED_CODES: readonly WorkflowErrorCode[] = ["ResultNotSubmitted", "ChannelDeadlock", "ScriptStalled"];

function scriptFailure(error: WireError | undefined): WorkflowError {
  const code = EXPLAINED_CODES.find((explained) => explained === error?.code) ?? "DriverError";
  const message = String(error?.message || "The workflow script threw an error");
  return new WorkflowError(code, message, { cause: error?.stack ?? error?.name });
}

function toWireError(error: unknown): WireError {
  if (error === undefined || error === null) return { name: "Error", message: "unknown error" };
  const { name, message, code, violations, finalText } = WorkflowError.from(error, textOf(error));
  return { name, message, code, violations, finalText };
}

export const textOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
