// The first thing that runs in a script's context. It goes there as source text, so it can use nothing of this module, and
// all that it makes belongs to the context. Only text passes between the context and the process around it.
import type {
  Outcome,
  SandboxEvent,
  SandboxRequest,
  WireError,
  WorkflowSandboxMessage,
  WorkflowSandboxResponse,
} from "./protocol.ts";

/** For the process and the second bootstrap. The script gets only `host`. */
export interface HostShim {
  host: Record<string, unknown>;
  start(script: (host: object) => Promise<unknown>): void;
  deliver(line: string): void;
  /** Only the first call has an effect. */
  fail(error: unknown): void;
  isComplete(): boolean;
  hasPendingRequests(): boolean;
}

export function hostBootstrap(): HostShim {
  const globals = globalThis as unknown as Record<string, unknown>;
  const sendLine = globals.__send as (line: string) => void;
  const argsJson = globals.__argsJson as string;
  for (const name of ["__send", "__argsJson", "console"]) delete globals[name];
  const { parse, stringify } = JSON;

  const pending = new Map<string, PromiseWithResolvers<unknown>>();
  const fills = new Map<string, string>();
  let actorCount = 0;
  let requestCount = 0;
  let isComplete = false;

  function send(message: WorkflowSandboxMessage): void {
    const line = stringify(message);
    try {
      sendLine(line);
    } catch {
      // The thrown error is an object of the process, to which the script must not get access.
      throw new Error("workflow host error");
    }
  }

  const tell = (event: SandboxEvent) => send({ kind: "event", ...event });

  function request(fields: SandboxRequest): Promise<unknown> {
    const id = `r${++requestCount}`;
    const answer = Promise.withResolvers<unknown>();
    send({ kind: "request", id, ...fields });
    pending.set(id, answer);
    return answer.promise;
  }

  function complete(outcome: Outcome): void {
    if (isComplete) return;
    send({ kind: "complete", ...outcome });
    isComplete = true;
  }

  function fail(thrown: unknown): void {
    try {
      const { name, message, stack, code, violations, finalText } = (
        thrown instanceof Error ? thrown : { name: "Error", message: String(thrown) }
      ) as WireError;
      complete({ ok: false, error: { name, message, stack, code, violations, finalText } });
    } catch {
      // The error could not even be described.
      complete({ ok: false });
    }
  }

  function finish(value: unknown): void {
    try {
      if (value !== undefined && stringify(value) === undefined) throw new Error(`it is a ${typeof value}`);
      complete({ ok: true, value });
    } catch (error) {
      fail(new Error(`The workflow script returned a value that is not JSON: ${(error as Error).message}`));
    }
  }

  function deliver(line: string): void {
    const response = parse(line) as WorkflowSandboxResponse;
    const answer = response.kind === "response" && pending.get(response.id);
    if (!answer) return;
    pending.delete(response.id);
    if (response.ok) answer.resolve(response.value);
    else {
      const { message, ...details } = response.error ?? {};
      answer.reject(Object.assign(new Error(message || "workflow host error"), details));
    }
  }

  /** A resumed script must take the same way as before, so it gets neither a clock nor chance. */
  function banClockAndChance(): void {
    const banned = (what: string) => () => {
      throw new Error(`${what} is disabled in workflows`);
    };
    const refuseNow = banned("argless new Date()");
    Math.random = banned("Math.random()");
    Date.now = banned("Date.now()");
    const guarded = new Proxy(Date, {
      apply: refuseNow,
      construct: (target, args, newTarget) =>
        args.length > 0 ? Reflect.construct(target, args, newTarget) : refuseNow(),
    });
    Date.prototype.constructor = guarded;
    Object.defineProperty(globals, "Date", { value: guarded, enumerable: false });
  }

  type Body = () => unknown;
  const host = {
    args: Object.freeze(parse(argsJson)),
    createActor(siteId: string, name?: string, persona?: unknown) {
      const localId = `local#${++actorCount}`;
      send({ kind: "create-actor", localId, siteId, name, persona });
      return localId;
    },
    ask: (siteId: string, actor: string, instructions: string) => request({ type: "ask", siteId, actor, instructions }),
    worldRead: (siteId: string, op: never, args: unknown[]) => request({ type: "world-read", siteId, op, args }),
    publishArtifact: (siteId: string, artifactOp: never, args: unknown[]) =>
      request({ type: "publish-artifact", siteId, artifactOp, args }),
    declareArtifact: (siteId: string, op: never, args: unknown[]) =>
      tell({ type: "declare-artifact", siteId, op, args }),
    report: (siteId: string, item: unknown, artifactId?: string) => tell({ type: "report", siteId, item, artifactId }),
    log: (message: unknown) => tell({ type: "log", message: String(message) }),
    enterPhase: (name: unknown) => tell({ type: "phase-entered", name: String(name) }),
    async hole(
      siteId: string,
      name: string,
      prompt: string | undefined,
      evaluate: (code: string) => Body,
      body?: Body,
    ) {
      if (body) return body();
      if (!fills.has(siteId)) {
        const { code } = (await request({ type: "hole", siteId, name, prompt })) as { code: string };
        fills.set(siteId, code);
      }
      return evaluate(fills.get(siteId)!)();
    },
  };

  banClockAndChance();
  return {
    host,
    start: (script) => void script(host).then(finish, fail),
    deliver,
    fail,
    isComplete: () => isComplete,
    hasPendingRequests: () => pending.size > 0,
  };
}
