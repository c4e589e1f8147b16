// Interprets a script over abstract values, to learn which results reach which sites. A pass visits every statement
// once, whatever the branches and loops; passes are repeated until no place grows.
import ts from "typescript-api";
import type { WorkflowProgram } from "../../compiler/program.ts";
import type { SiteTable } from "../site-table.ts";
import { evalClassBody } from "./classes.ts";
import { evalExpr } from "./expressions.ts";
import { bindPattern } from "./patterns.ts";
import { type Region, type RegisteredFunction, TaintState } from "./state.ts";
import { visitStatement } from "./statements.ts";
import { type AbstractValue, collapse, functionValue, placeholderValue } from "./values.ts";

const ITERATION_CAP = 100;

export function converge(workflow: WorkflowProgram, table: SiteTable): TaintState {
  const state = new TaintState(workflow, table);
  for (let pass = 1; pass <= ITERATION_CAP; pass++) {
    state.changed = false;
    iterate(state);
    state.promoteFanOuts();
    if (!state.changed) return state;
  }
  throw new Error(`taint analysis failed to converge after ${ITERATION_CAP} iterations`);
}

type OnReturn = (value: AbstractValue) => void;

/** Evaluates the code of one region. The handlers reach each other through it. */
export class Evaluator {
  readonly state: TaintState;
  readonly regionStack: Region[];
  readonly onReturn: OnReturn;

  constructor(state: TaintState, regionStack: Region[], onReturn: OnReturn) {
    this.state = state;
    this.regionStack = regionStack;
    this.onReturn = onReturn;
  }

  /** For the body of an iteration candidate. */
  enter(order: number, onReturn = this.onReturn): Evaluator {
    return new Evaluator(this.state, [...this.regionStack, `cand@${order}`], onReturn);
  }

  /** The result may be a place. Copy it before merging anything into it. */
  evaluate(node: ts.Expression): AbstractValue {
    return evalExpr(this, node);
  }

  collapsed(node: ts.Expression): AbstractValue {
    return collapse(this.evaluate(node));
  }

  /** Evaluates a condition that decides whether other code runs. */
  guard(node: ts.Expression): AbstractValue {
    const value = this.evaluate(node);
    this.state.mergeSink(this.state.guardVal, node.getStart(), value);
    return value;
  }

  visit(statement: ts.Statement): void {
    visitStatement(this, statement);
  }

  runBody(body: ts.ConciseBody): void {
    if (ts.isBlock(body)) this.visit(body);
    else this.onReturn(this.evaluate(body));
  }
}

function iterate(state: TaintState): void {
  // Functions are bound first, because they can be called before their declaration.
  for (const { node } of state.functions) {
    if (ts.isFunctionDeclaration(node) && node.name) state.bindName(node.name, functionValue([node]));
  }
  new Evaluator(state, ["top"], (value) => state.grow(state.returnVal, collapse(value))).visit(state.body);
  const inClass = new Evaluator(state, ["top"], () => {});
  for (const [node, instance] of state.classInstances) evalClassBody(inClass, node, instance);
  for (const fn of state.functions) evalFunction(state, fn);
}

/** Evaluates each function once in each pass, even if nothing calls it. */
function evalFunction(state: TaintState, { id, node, parameters, summary }: RegisteredFunction): void {
  if (!node.body) return;
  const ev = new Evaluator(state, [`fn@${id}`], (value) => state.grow(summary, value));
  for (const [param, { name, dotDotDotToken }] of parameters.entries()) {
    bindPattern(ev, name, placeholderValue({ fnId: id, param, rest: dotDotDotToken !== undefined }));
  }
  for (const { name, initializer } of parameters) if (initializer) bindPattern(ev, name, ev.evaluate(initializer));
  ev.runBody(node.body);
}
