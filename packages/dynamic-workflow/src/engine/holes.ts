// A hole is a gap in the script. A branch that reaches it waits until somebody writes the missing code. If the run is
// started again, it uses the filled script, in which the hole contains that code.
import type { AskSpec } from "../schema/types.ts";
import { present, type WorkflowError } from "./errors.ts";
import type { EngineState } from "./state.ts";
import type { InstanceRef } from "./types.ts";

const PROMPT_LENGTH = 4000;

export interface HoleFill {
  siteId: string;
  /** The code that runs in place of the hole. */
  code: string;
  /** This and the next three belong to the filled script. */
  askSpecs: ReadonlyMap<string, AskSpec>;
  sitePhases: ReadonlyMap<string, string>;
  script: { text: string; hash: string };
  phaseNames: string[];
  filledBy?: string;
  holes?: unknown;
  scriptPath?: string;
}

export type FillResult = { ok: true } | { ok: false; reason: "settled" | "not_waiting" };

export interface OpenHole extends InstanceRef {
  name: string;
  since: number;
}

export interface FilledHole {
  siteId: string;
  filledAt: number;
  filledBy?: string;
}

export class HoleRegistry {
  readonly #state: EngineState;
  readonly #now: () => number;
  #parked: { hole: OpenHole; answer: PromiseWithResolvers<{ code: string }> }[] = [];
  readonly #filled = new Map<string, { hole: FilledHole; code: string }>();

  constructor(state: EngineState, now: () => number) {
    this.#state = state;
    this.#now = now;
  }

  async reach(siteId: string, name: string, wholePrompt?: string): Promise<{ code: string }> {
    if (this.#state.isRunSettled()) throw this.#state.runError();
    const instance = this.#state.nextInstance(siteId);
    const filled = this.#filled.get(siteId);
    if (filled) return { code: filled.code };
    const answer = Promise.withResolvers<{ code: string }>();
    this.#parked.push({ hole: { ...instance, name, since: this.#now() }, answer });
    const isLong = wholePrompt !== undefined && wholePrompt.length > PROMPT_LENGTH;
    const prompt = isLong ? `${wholePrompt.slice(0, PROMPT_LENGTH - 1)}…` : wholePrompt;
    this.#state.record({ type: "hole-reached", instance, name, prompt });
    return answer.promise;
  }

  /**
   * Lets all branches that wait at the hole continue. `adopt` is called if the code is accepted, before anything is
   * recorded.
   */
  fill({ siteId, code, script, phaseNames, filledBy, holes, scriptPath }: HoleFill, adopt: () => void): FillResult {
    const state = this.#state;
    if (state.isRunSettled()) return { ok: false, reason: "settled" };
    const waiting = this.#parked.filter(({ hole }) => hole.siteId === siteId);
    if (waiting.length === 0 && !this.#filled.has(siteId)) return { ok: false, reason: "not_waiting" };
    adopt();
    state.journal.updateRunScript(state.runId, script.text, script.hash);
    const hole = present({ siteId, filledAt: this.#now(), filledBy });
    state.record({ type: "hole-filled", ...hole, phaseNames, holes, scriptPath });
    this.#filled.set(siteId, { hole, code });
    this.#parked = this.#parked.filter((arrival) => arrival.hole.siteId !== siteId);
    for (const { answer } of waiting) answer.resolve({ code });
    return { ok: true };
  }

  open(): OpenHole[] {
    return this.#parked.map(({ hole }) => ({ ...hole }));
  }

  filled(): FilledHole[] {
    return [...this.#filled.values()].map(({ hole }) => ({ ...hole }));
  }

  rejectAll(error: WorkflowError): void {
    for (const { answer } of this.#parked.splice(0)) answer.reject(error);
  }
}
