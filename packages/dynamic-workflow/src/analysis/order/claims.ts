// Finds out which steps an awaited value or a condition depends on. This follows from the data flow, and from the steps
// that were started while the variables in it got their values.
import ts from "typescript-api";
import type { WorkflowProgram } from "../../compiler/program.ts";
import { addTo, getOrCreate } from "../collections.ts";
import type { TaintOracle } from "../data-flow/facts.ts";
import type { Occurrence } from "../data-flow/values.ts";
import { isGlobalLibValue } from "../symbols.ts";
import { boundIdentifiers, isFunctionLike, unwrap } from "../syntax.ts";
import type { Claim } from "./settling.ts";
import type { ControlRecord } from "./trace.ts";

const COMBINATORS = new Set(["all", "allSettled", "race", "any"]);

/** The steps and strands that were started while an expression was walked. */
export interface Started {
  steps: string[];
  strands: string[];
}

interface ClaimInputs {
  workflow: WorkflowProgram;
  oracle: TaintOracle;
  /** The call of each step, by the step's id. */
  steps: Map<string, ts.Node>;
  /** The steps that were started so far on the walked path. */
  issued: ReadonlySet<string>;
  /** The functions that run once for each element of a collection. */
  perElement: Set<ts.Node>;
}

export class Claims {
  readonly #inputs: ClaimInputs;
  readonly #stepsBySymbol = new Map<ts.Symbol | undefined, Set<string>>();
  readonly #strandsBySymbol = new Map<ts.Symbol | undefined, Set<string>>();
  readonly #iterationAncestors = new Map<ts.Node, ts.Node[]>();

  constructor(inputs: ClaimInputs) {
    this.#inputs = inputs;
  }

  /** Notes that these variables contain the promises of the steps and strands. */
  bind(name: ts.BindingName, { steps, strands }: Started): void {
    for (const identifier of boundIdentifiers(name)) {
      const symbol = this.#symbolOf(identifier);
      if (!symbol) continue;
      for (const step of steps) addTo(this.#stepsBySymbol, symbol, step);
      for (const strand of strands) addTo(this.#strandsBySymbol, symbol, strand);
    }
  }

  /** Returns the steps that may be finished after the script has waited at this node. */
  settlesAt(node: ts.Node): Claim {
    const { oracle, issued, steps } = this.#inputs;
    const around = this.#iterationsAround(node);
    // A step further down in the same loop may have been started in an earlier round.
    const isRepeated = (step: string) => this.#iterationsAround(steps.get(step)!).some((loop) => around.includes(loop));
    const admitted = this.#ofSteps(oracle.awaitSettles, node).filter(
      ({ site }) => issued.has(site) || isRepeated(site),
    );
    return claimOf(admitted, (step) => issued.has(step));
  }

  /** Returns the strands whose promises are in the variables of an awaited expression. */
  strandsAwaitedBy(operand: ts.Expression): string[] {
    const node = unwrap(operand);
    if (ts.isIdentifier(node)) return [...(this.#strandsBySymbol.get(this.#symbolOf(node)) ?? [])];
    let parts: readonly ts.Expression[] = [];
    if (ts.isSpreadElement(node)) parts = [node.expression];
    else if (ts.isArrayLiteralExpression(node)) parts = node.elements;
    else if (ts.isCallExpression(node) && this.#isPromiseCombinator(node.expression)) parts = node.arguments;
    return parts.flatMap((part) => this.strandsAwaitedBy(part));
  }

  controllersOf(guard: ts.Expression): Omit<ControlRecord, "region"> {
    const controllers = new Set<string>();
    const visit = (node: ts.Node): void => {
      if (ts.isIdentifier(node)) {
        for (const step of this.#stepsBySymbol.get(this.#symbolOf(node)) ?? []) controllers.add(step);
      } else if (!isFunctionLike(node)) ts.forEachChild(node, visit);
    };
    visit(guard);
    const claim = claimOf(this.#ofSteps(this.#inputs.oracle.guardReads, guard), () => true);
    for (const step of claim.certain) controllers.add(step);
    return { controllers: [...controllers], maybeControllers: claim.maybe.filter((step) => !controllers.has(step)) };
  }

  #symbolOf(identifier: ts.Identifier): ts.Symbol | undefined {
    return this.#inputs.workflow.checker.getSymbolAtLocation(identifier);
  }

  #ofSteps(recorded: Map<number, Occurrence[]>, node: ts.Node): Occurrence[] {
    return (recorded.get(node.getStart()) ?? []).filter(({ site }) => this.#inputs.steps.has(site));
  }

  #isPromiseCombinator(callee: ts.Expression): boolean {
    return (
      ts.isPropertyAccessExpression(callee) &&
      COMBINATORS.has(callee.name.text) &&
      isGlobalLibValue(callee.expression, "Promise", this.#inputs.workflow)
    );
  }

  #iterationsAround(node: ts.Node): ts.Node[] {
    return getOrCreate(this.#iterationAncestors, node, () => {
      const found: ts.Node[] = [];
      for (let outer = node.parent; outer; outer = outer.parent) {
        if (ts.isIterationStatement(outer, false) || this.#inputs.perElement.has(outer)) found.push(outer);
      }
      return found;
    });
  }
}

/** The claim is only certain if there is a single step, which has been started and whose result is certainly meant. */
function claimOf(occurrences: Occurrence[], isIssued: (step: string) => boolean): Claim {
  const steps = [...new Set(occurrences.map(({ site }) => site))];
  const isCertain = steps.length === 1 && occurrences.some(({ exact }) => exact) && isIssued(steps[0]!);
  return isCertain ? { certain: steps, maybe: [] } : { certain: [], maybe: steps };
}
