// Small questions about syntax nodes, which every stage of the analysis asks.
import ts from "typescript-api";

export type FunctionLiteral = ts.ArrowFunction | ts.FunctionExpression;

export function isFunctionLiteral(node: ts.Node): node is FunctionLiteral {
  return ts.isArrowFunction(node) || ts.isFunctionExpression(node);
}

export function isFunctionLike(node: ts.Node): node is ts.FunctionLikeDeclaration {
  return (
    isFunctionLiteral(node) ||
    ts.isFunctionDeclaration(node) ||
    ts.isMethodDeclaration(node) ||
    ts.isAccessor(node) ||
    ts.isConstructorDeclaration(node)
  );
}

/** The text of a quoted string, or of a template without substitutions. */
export function literalText(node: ts.Node | undefined): string | undefined {
  return node && ts.isStringLiteralLike(node) ? node.text : undefined;
}

/** Nothing for a computed or private name. */
export function propertyNameText(name: ts.Node): string | undefined {
  return ts.isIdentifier(name) || ts.isStringLiteral(name) || ts.isNumericLiteral(name) ? name.text : undefined;
}

export function isPropertyAccessName(node: ts.Node): boolean {
  return ts.isPropertyAccessExpression(node.parent) && node.parent.name === node;
}

export function within(node: ts.Node, span: ts.Node): boolean {
  return node.getStart() >= span.getStart() && node.end <= span.end;
}

/** Visits a node and all below it, each before its children. */
export function walk(node: ts.Node, visit: (node: ts.Node) => void): void {
  visit(node);
  ts.forEachChild(node, (child) => walk(child, visit));
}
