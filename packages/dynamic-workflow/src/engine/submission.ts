// Checks the result that a subagent submits, and reacts if it ends its turn without one.
import type { AskSpec, JsonSchema, Violation } from "../schema/types.ts";
import { WorkflowError } from "./errors.ts";
import type { EngineState } from "./state.ts";
import type { InstanceRef, Validator } from "./types.ts";

export const REPAIR_ATTEMPTS = 3;
export const NUDGE_ATTEMPTS = 1;

export interface JudgedAsk {
  instance: InstanceRef;
  spec: AskSpec;
  repairsRemaining: number;
  nudgesRemaining: number;
}

export type AskOutcome = { value: unknown } | { error: WorkflowError };

/** Returns the outcome, or undefined if the ask isn't finished yet. */
export function handleSubmitAttempted(
  state: EngineState,
  validate: Validator,
  ask: JudgedAsk,
  payload: unknown,
): AskOutcome | undefined {
  const { instance, spec } = ask;
  if (!spec.typed) return undefined;
  const { value, violations } = normalizeSubmit(validate, spec.schema, payload);
  if (violations.length === 0) {
    state.driver.respondToSubmit(instance, { kind: "accept" });
    return { value };
  }
  if (ask.repairsRemaining > 0) {
    const attempt = REPAIR_ATTEMPTS - --ask.repairsRemaining;
    state.driver.respondToSubmit(instance, { kind: "reject", violations });
    state.record({ type: "node-repairing", instance, attempt, violations });
    return undefined;
  }
  state.driver.cancelAsk(instance);
  const message = "submit_result failed schema validation repeatedly and the repair budget is exhausted.";
  return { error: new WorkflowError("ValidationFailed", message, { violations }) };
}

/** Returns the outcome, or undefined if the ask isn't finished yet. */
export function handleTurnEnded(state: EngineState, ask: JudgedAsk, finalText: string): AskOutcome | undefined {
  const { instance, spec } = ask;
  if (!spec.typed) return { value: finalText };
  if (ask.nudgesRemaining > 0) {
    ask.nudgesRemaining--;
    state.driver.respondToSubmit(instance, { kind: "nudge" });
    state.record({ type: "node-nudged", instance });
    return undefined;
  }
  state.driver.cancelAsk(instance);
  const message = "The typed ask ended without a submit_result call, so there is no result.";
  return { error: new WorkflowError("ResultNotSubmitted", message, { finalText }) };
}

/** Some models submit their result as JSON text. It is only parsed if the text itself isn't a valid result. */
export function normalizeSubmit(
  validate: Validator,
  schema: JsonSchema,
  payload: unknown,
): { value: unknown; violations: Violation[] } {
  const asSent = { value: payload, violations: validate(schema, payload) };
  if (asSent.violations.length === 0 || typeof payload !== "string") return asSent;
  let value: unknown;
  try {
    value = JSON.parse(payload);
  } catch {
    return asSent;
  }
  return { value, violations: validate(schema, value) };
}
