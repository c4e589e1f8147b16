// A step for which nobody waits is cancelled when the script ends, and the run still counts as done. So the promise of
// each step is followed to where it goes: through the functions that wait for it or return it, up to their calls. What is
// kept in a variable, or passed on to something else, is taken for awaited, and `void` drops it on purpose.
import ts from "typescript-api";
import type { CompileDiagnostic } from "../../compiler/compiled-workflow.ts";
import { diagnosticAt } from "../../compiler/diagnostics.ts";
import { findWorkflowBody, type WorkflowProgram } from "../../compiler/program.ts";
import { facadeCallee } from "../../facade/symbols.ts";
import { callbackSemanticsOf } from "../callbacks.ts";
import { addTo } from "../collections.ts";
import type { SiteTable } from "../site-table.ts";
import { isGlobalLibValue, resolveSymbol } from "../symbols.ts";
import { isFunctionLike, isPropertyAccessName, isShortCircuitOperator, walk } from "../syntax.ts";

export const UNAWAITED_STEP_CODE = 9013;

const DROPPED_MESSAGE =
  "nothing waits for this step: it is cancelled when the script ends, and its result is lost. Put `await` before the call, or return its promise.";
const FOR_EACH_MESSAGE =
  "`forEach` doesn't wait for its callback: the steps in it are cancelled when the script ends, and their results are lost. Use `for (const item of list) { await ... }` or `await Promise.all(list.map(async (item) => ...))`.";

/** The calls whose result is, or holds, the promise that their callback returns. */
const HAND_ON = new Set(["map", "flatMap", "from", "reduce", "reduceRight", "then", "catch", "finally", "future"]);

export function collectUnawaitedSteps(workflow: WorkflowProgram, table: SiteTable): CompileDiagnostic[] {
  const { checker } = workflow;
  const body = findWorkflowBody(workflow.scriptFile);
  const identifiers = new Map<string, Set<ts.Identifier>>();
  if (table.asks.length > 0) {
    walk(body, (node) => {
      if (ts.isIdentifier(node)) addTo(identifiers, node.text, node);
    });
  }
  const lost = new Map<ts.Node, string>();
  const followed = new Set<ts.Node>();

  const usesOf = (declaration: ts.NamedDeclaration): ts.Identifier[] => {
    const { name } = declaration;
    if (!name || !ts.isIdentifier(name)) return [];
    return [...(identifiers.get(name.text) ?? [])].filter((use) => {
      const symbol = ts.isShorthandPropertyAssignment(use.parent)
        ? checker.getShorthandAssignmentValueSymbol(use.parent)
        : resolveSymbol(use, checker);
      return use !== name && symbol?.valueDeclaration === declaration;
    });
  };

  const follow = (promise: ts.Node): void => {
    const { parent } = promise;
    if (ts.isExpressionStatement(parent)) {
      // What runs in `new Promise(...)` settles that, for which others wait.
      if (!ts.findAncestor(parent, isExecutor)) lost.set(promise, DROPPED_MESSAGE);
    } else if (ts.isVariableDeclaration(parent)) {
      if (ts.isIdentifier(parent.name) && usesOf(parent).length === 0) lost.set(promise, DROPPED_MESSAGE);
    } else if (ts.isAwaitExpression(parent) || ts.isReturnStatement(parent) || ts.isArrowFunction(parent)) {
      const fn = ts.findAncestor(parent, isFunctionLike);
      if (fn && fn !== body.parent) followFunction(fn);
    } else if (isSameValue(parent) || isPromiseCombinator(parent, workflow)) follow(parent);
    else if (ts.isPropertyAccessExpression(parent) && HAND_ON.has(parent.name.text)) follow(parent.parent);
  };

  const followFunction = (fn: ts.FunctionLikeDeclaration): void => {
    if (followed.has(fn) || feedsChannel(fn, checker)) return;
    followed.add(fn);
    const declaration = fn.name ? fn : fn.parent;
    const isNamed = fn.name || ts.isVariableDeclaration(declaration) || ts.isPropertyAssignment(declaration);
    for (const use of isNamed ? usesOf(declaration as ts.NamedDeclaration) : [fn]) followUse(use);
  };

  const followUse = (use: ts.Node): void => {
    const { parent } = use;
    if (isPropertyAccessName(use) || ts.isParenthesizedExpression(parent)) followUse(parent);
    else if (!ts.isCallExpression(parent)) return;
    else if (parent.expression === use) follow(parent);
    else {
      const { label = "" } = callbackSemanticsOf(parent, workflow) ?? {};
      if (label === "forEach") lost.set(parent, FOR_EACH_MESSAGE);
      else if (HAND_ON.has(label)) follow(parent);
    }
  };

  for (const { call } of table.asks) follow(call);
  return [...lost].map(([node, message]) => diagnosticAt(workflow, node, UNAWAITED_STEP_CODE, message));
}

const isExecutor = (node: ts.Node) => isFunctionLike(node) && ts.isNewExpression(node.parent);

/** Whether the promise in it is also its own value, or an element of that. */
function isSameValue(node: ts.Node): boolean {
  return (
    ts.isParenthesizedExpression(node) ||
    ts.isArrayLiteralExpression(node) ||
    ts.isSpreadElement(node) ||
    ts.isConditionalExpression(node) ||
    (ts.isBinaryExpression(node) && isShortCircuitOperator(node.operatorToken.kind))
  );
}

function isPromiseCombinator(node: ts.Node, workflow: WorkflowProgram): boolean {
  return (
    ts.isCallExpression(node) &&
    ts.isPropertyAccessExpression(node.expression) &&
    isGlobalLibValue(node.expression.expression, "Promise", workflow)
  );
}

/** The receiver of the channel waits for such a function. */
function feedsChannel(fn: ts.Node, checker: ts.TypeChecker): boolean {
  let found = false;
  walk(fn, (node) => {
    found ||= ts.isCallExpression(node) && facadeCallee(node, checker)?.container === "Channel";
  });
  return found;
}
