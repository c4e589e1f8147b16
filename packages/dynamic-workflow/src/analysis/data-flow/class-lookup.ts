// Which class of the script a name, `this` or `super` denotes.
import ts from "typescript-api";
import { addNew } from "../collections.ts";
import { unwrap } from "../syntax.ts";
import type { TaintState } from "./state.ts";
import type { AbstractValue } from "./values.ts";

type ClassNode = ts.ClassLikeDeclaration;

/** Follows variables and properties: after `const box = { C: K }`, `box.C` is the class `K`. */
export function resolveClassNode(
  state: TaintState,
  expression: ts.Expression,
  visited = new Set<ts.Symbol>(),
): ClassNode | undefined {
  if (state.classInstances.size === 0) return undefined;
  const node = unwrap(expression);
  if (ts.isClassExpression(node)) return node;
  const symbol = ts.isIdentifier(node) || ts.isPropertyAccessExpression(node) ? state.variableOf(node) : undefined;
  if (!symbol || !addNew(visited, symbol)) return undefined;
  for (const declaration of symbol.declarations ?? []) {
    if (ts.isClassLike(declaration)) return declaration;
    const holds = ts.isVariableDeclaration(declaration) || ts.isPropertyAssignment(declaration);
    const found = holds && declaration.initializer && resolveClassNode(state, declaration.initializer, visited);
    if (found) return found;
  }
  return undefined;
}

export function instanceNamedBy(state: TaintState, name: ts.Expression): AbstractValue | undefined {
  const node = resolveClassNode(state, name);
  return node && state.classInstances.get(node);
}

/** What the class extends, as it is written. */
export function baseExpression(node: ClassNode): ts.Expression | undefined {
  return node.heritageClauses?.find(({ token }) => token === ts.SyntaxKind.ExtendsKeyword)?.types[0]?.expression;
}

export function baseClass(state: TaintState, node: ClassNode | undefined): ClassNode | undefined {
  const base = node && baseExpression(node);
  return base && resolveClassNode(state, base);
}

export function enclosingClass(node: ts.Node): ClassNode | undefined {
  return ts.findAncestor(node, ts.isClassLike);
}

/** The instance that `this` or `super` denotes; nothing for any other node. */
export function selfInstance(state: TaintState, node: ts.Node): AbstractValue | undefined {
  let owner: ClassNode | undefined;
  if (node.kind === ts.SyntaxKind.ThisKeyword) owner = enclosingClass(node);
  else if (node.kind === ts.SyntaxKind.SuperKeyword) owner = baseClass(state, enclosingClass(node));
  return owner && state.classInstances.get(owner);
}
