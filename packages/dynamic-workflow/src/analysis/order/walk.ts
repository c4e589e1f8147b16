// Walks a script once in the order in which it runs, and records where steps start and where they are waited for.
import ts from "typescript-api";
import { findWorkflowBody, type WorkflowProgram } from "../../compiler/program.ts";
import type { TaintOracle } from "../data-flow/facts.ts";
import type { SiteTable } from "../site-table.ts";
import { isFunctionLike, isPlainAssignment, isShortCircuitOperator } from "../syntax.ts";
import { enclosingFunctions, functionName, isCallLike } from "./script-calls.ts";
import type { OrderTrace } from "./trace.ts";
import { Tracer } from "./tracer.ts";
import { walkCall } from "./walk-calls.ts";
import { walkLoop } from "./walk-loops.ts";

export function traceOrder(workflow: WorkflowProgram, table: SiteTable, oracle: TaintOracle): OrderTrace {
  const t = new Tracer(workflow, table, oracle, walkNode);
  t.walkFunctionBody(findWorkflowBody(workflow.scriptFile).parent as ts.FunctionDeclaration, t.trace.root);
  while (walkDetached(t));
  // Each step must have started in the trace, even if the walk never reached it.
  for (const step of t.steps.keys()) if (!t.settling.issued.has(step)) t.issue(step);
  return t.trace;
}

/** Walks functions with steps for which no call was found, and returns whether there were any. */
function walkDetached(t: Tracer): boolean {
  let walked = false;
  for (const [step, call] of t.steps) {
    const fn = t.settling.issued.has(step)
      ? undefined
      : enclosingFunctions(call).find((f) => !t.walkedFunctions.has(f));
    if (!fn) continue;
    walked = true;
    t.inlining.set(fn, undefined);
    t.inRegion("branch", fn, { detached: true, label: functionName(fn) }, (region) => t.walkFunctionBody(fn, region));
    t.inlining.delete(fn);
  }
  return walked;
}

function walkNode(t: Tracer, node: ts.Node): void {
  if (isFunctionLike(node)) {
    // The body of a function is walked where the function is called.
    if (node.name && ts.isComputedPropertyName(node.name)) t.walk(node.name.expression);
  } else if (ts.isBlock(node)) walkStatements(t, node.statements);
  else if (ts.isAwaitExpression(node)) t.wait(node, t.track(node.expression), node.expression);
  else if (isCallLike(node)) walkCall(t, node);
  else if (ts.isVariableDeclaration(node) && node.initializer) {
    t.claims.bind(node.name, t.track(node.initializer));
    // If this is a pattern, it can contain default values.
    t.walk(node.name);
  } else if (ts.isBinaryExpression(node)) walkBinary(t, node);
  else if (ts.isConditionalExpression(node)) walkChoice(t, node, node.condition, [node.whenTrue, node.whenFalse]);
  else if (ts.isIfStatement(node)) {
    walkChoice(t, node, node.expression, [node.thenStatement, ...(node.elseStatement ? [node.elseStatement] : [])]);
  } else if (ts.isSwitchStatement(node)) walkSwitch(t, node);
  else if (ts.isTryStatement(node)) walkTry(t, node);
  else if (ts.isIterationStatement(node, false)) walkLoop(t, node);
  else {
    ts.forEachChild(node, t.walk);
    if (ts.isReturnStatement(node)) t.jump("return", t.returnTarget);
    else if (ts.isThrowStatement(node)) t.jump("throw", t.throwTarget);
    else if (ts.isBreakOrContinueStatement(node)) {
      t.jump(ts.isBreakStatement(node) ? "break" : "continue", jumpTargetOf(t, node));
    }
  }
}

/** A phase begins at its marker and ends with the block. Functions that are called in between belong to it. */
function walkStatements(t: Tracer, statements: readonly ts.Statement[]): void {
  const outerPhase = t.phase;
  for (const statement of statements) {
    const marker = ts.isExpressionStatement(statement) ? t.sites.markers.get(statement.expression) : undefined;
    const name = marker?.name?.trim();
    if (marker && name) t.phase = t.mark(name, marker.loc);
    t.walk(statement);
  }
  t.phase = outerPhase;
}

function walkBinary(t: Tracer, node: ts.BinaryExpression): void {
  const { left, right, operatorToken } = node;
  if (isShortCircuitOperator(operatorToken.kind)) walkChoice(t, node, left, [right]);
  else if (isPlainAssignment(node)) {
    const started = t.track(right);
    if (ts.isIdentifier(left)) t.claims.bind(left, started);
    t.walk(left);
  } else {
    t.walk(left);
    t.walk(right);
  }
}

/** If there are two branches, one of them runs. A single branch may be skipped. */
function walkChoice(t: Tracer, node: ts.Node, guard: ts.Expression, arms: ts.Node[]): void {
  t.walk(guard);
  t.inRegion("choice", node, { exhaustive: arms.length > 1 || undefined }, () => {
    for (const arm of arms) guarded(t, guard, arm, () => t.walk(arm));
  });
}

function guarded(t: Tracer, guard: ts.Expression, arm: ts.Node, inside: () => void): void {
  t.inRegion("branch", arm, {}, (region) => {
    t.recordControl(guard, region);
    inside();
  });
}

function walkSwitch(t: Tracer, node: ts.SwitchStatement): void {
  const { clauses } = node.caseBlock;
  t.walk(node.expression);
  t.inRegion(
    "choice",
    node,
    { fallthrough: true, exhaustive: clauses.some(ts.isDefaultClause) || undefined },
    (region) =>
      t.asJumpTarget(node, region, () => {
        for (const clause of clauses) {
          if (ts.isCaseClause(clause)) t.walk(clause.expression);
          guarded(t, node.expression, clause, () => walkStatements(t, clause.statements));
        }
      }),
  );
}

function walkTry(t: Tracer, node: ts.TryStatement): void {
  const { tryBlock, catchClause, finallyBlock } = node;
  t.inRegion("try", node, {}, () => {
    t.inRegion("attempt", tryBlock, {}, (throwTarget) => t.with({ throwTarget }, () => t.walk(tryBlock)));
    if (catchClause) t.inRegion("catch", catchClause, {}, () => t.walk(catchClause.block));
    if (finallyBlock) t.inRegion("finally", finallyBlock, {}, () => t.walk(finallyBlock));
  });
}

/** Returns the region that a jump leaves or repeats. Undefined for a labelled block, which has no region. */
function jumpTargetOf(t: Tracer, jump: ts.BreakOrContinueStatement): string | undefined {
  const found = ts.findAncestor(jump, (node) => {
    if (isFunctionLike(node)) return "quit";
    if (jump.label) return ts.isLabeledStatement(node) && node.label.text === jump.label.text;
    return ts.isIterationStatement(node, false) || (ts.isBreakStatement(jump) && ts.isSwitchStatement(node));
  });
  return found && t.regionByStatement.get(ts.isLabeledStatement(found) ? found.statement : found);
}
