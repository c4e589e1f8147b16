// Finds out which functions of the script a call runs, and which of them call themselves, directly or through others.
import ts from "typescript-api";
import type { WorkflowProgram } from "../../compiler/program.ts";
import { addTo, getOrCreate } from "../collections.ts";
import type { ApplicationKind, Applications } from "../data-flow/state.ts";
import { isFunctionLike, walk } from "../syntax.ts";

export type FunctionWithBody = ts.FunctionLikeDeclaration & { body: ts.ConciseBody };
export type CallLike = ts.CallExpression | ts.NewExpression | ts.TaggedTemplateExpression;

export class ScriptCalls {
  readonly #workflow: WorkflowProgram;
  readonly #applications: Applications;
  /** The functions that each function calls. This includes calls in the functions inside of it. */
  readonly #callees = new Map<ts.Node, Set<ts.Node>>();
  readonly #recursive = new Map<ts.Node, boolean>();

  constructor(workflow: WorkflowProgram, applications: Applications) {
    this.#workflow = workflow;
    this.#applications = applications;
    walk(workflow.scriptFile, (node) => {
      if (!isCallLike(node)) return;
      const called = [...this.#declaredCallee(node), ...(applications.get(node)?.keys() ?? [])];
      for (const callee of called) for (const caller of enclosingFunctions(node)) addTo(this.#callees, caller, callee);
    });
  }

  applied(call: ts.Node, kind: ApplicationKind): FunctionWithBody[] {
    const applied = [...(this.#applications.get(call) ?? [])];
    return applied.flatMap(([fn, as]) => (as === kind && hasBody(fn) ? [fn] : []));
  }

  /** Returns the functions that a call runs. If the data flow found none, the type checker may know it. */
  callees(call: CallLike): FunctionWithBody[] {
    const found = this.applied(call, "callee");
    return found.length > 0 ? found : this.#declaredCallee(call);
  }

  isRecursive(fn: ts.Node): boolean {
    return getOrCreate(this.#recursive, fn, () => {
      const reached = new Set(this.#callees.get(fn));
      for (const callee of reached) for (const next of this.#callees.get(callee) ?? []) reached.add(next);
      return reached.has(fn);
    });
  }

  #declaredCallee(call: CallLike): FunctionWithBody[] {
    const declaration = ts.isCallExpression(call) && this.#workflow.checker.getResolvedSignature(call)?.declaration;
    // This leaves out functions of the library, whose declarations have no body.
    return declaration && hasBody(declaration) ? [declaration] : [];
  }
}

export function isCallLike(node: ts.Node): node is CallLike {
  return ts.isCallExpression(node) || ts.isNewExpression(node) || ts.isTaggedTemplateExpression(node);
}

/** Returns the functions around a node, the innermost first. */
export function enclosingFunctions(node: ts.Node): FunctionWithBody[] {
  const found: FunctionWithBody[] = [];
  for (let outer = node.parent; outer; outer = outer.parent) if (hasBody(outer)) found.push(outer);
  return found;
}

export function isAsync(fn: ts.FunctionLikeDeclaration): boolean {
  return (ts.getCombinedModifierFlags(fn) & ts.ModifierFlags.Async) !== 0;
}

export function functionName(fn: ts.FunctionLikeDeclaration): string | undefined {
  if (ts.isConstructorDeclaration(fn)) return fn.parent.name?.text;
  const name = fn.name ?? (ts.isVariableDeclaration(fn.parent) ? fn.parent.name : undefined);
  return name && ts.isIdentifier(name) ? name.text : undefined;
}

function hasBody(node: ts.Node): node is FunctionWithBody {
  return isFunctionLike(node) && node.body !== undefined;
}
